#include "engine/frontend/copy_contents.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "common/text/texts.h"
#include "engine/codecs/file_part.h"

bool CopyContents(EngineRun& run, int from, uint64_t at, uint64_t length, OutputFile& output, std::error_code& reason) {
    constexpr uint64_t pieceSize = 128 * 1024;  // stays in the processor's cache
    std::string piece;
    for (uint64_t done = 0; done < length; done += piece.size()) {
        if (run.cancelled()) return false;
        piece.resize(std::min(pieceSize, length - done));
        if (!ReadAt(from, at + done, piece.data(), piece.size())) {
            reason = std::make_error_code(std::errc::io_error);
            return false;
        }
        if (!output.write(piece, reason)) return false;
        run.advance(piece.size());
    }
    return true;
}

void MoveExtracted(EngineRun& run, Extraction& output, const std::filesystem::path& source, const OutputItem& item) {
    std::optional<OutputFile> file = output.create(item);
    if (!file) return;
    std::error_code reason;
    const Descriptor from(open(source.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    if (!from) reason = {errno, std::generic_category()};
    if (from && CopyContents(run, from.get(), 0, static_cast<uint64_t>(item.size), *file, reason) &&
        file->keep(reason)) {
        std::filesystem::remove(source, reason);  // makes room for the next
        return run.log("Extracting  " + item.path);
    }
    if (reason && !run.cancelled()) run.failed(item.path, SystemErrorText(reason));
}
