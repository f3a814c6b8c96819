/*
 * Copies a stretch of an open file piece by piece into an entry of the sink, and on top of that
 * moves a file already on disk through the same path as other entries.
 */
#include "engine/frontend/copy_contents.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "engine/codecs/file_part.h"

bool CopyContents(EngineRun& run, int from, uint64_t at, uint64_t length, EntrySink::File& output) {
    constexpr uint64_t pieceSize = 128 * 1024;  // stays in the processor's cache
    std::string piece;
    for (uint64_t done = 0; done < length; done += piece.size()) {
        if (run.cancelled()) return false;
        // The last piece is shorter: 300 KiB go as 128, 128 and 44.
        piece.resize(std::min(pieceSize, length - done));
        if (!ReadAt(from, at + done, piece.data(), piece.size())) {
            output.fail(std::make_error_code(std::errc::io_error));
            return false;
        }
        if (!output.write(piece)) return false;
        run.advance(piece.size());
    }
    return true;
}

void MoveExtracted(EngineRun& run, EntrySink& sink, const std::filesystem::path& source, const OutputItem& item) {
    EntrySink::File file(sink, item);
    // O_NOFOLLOW makes the opening fail where the source is a symbolic link, so the file it points
    // to is never copied.
    const Descriptor from(open(source.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    if (!from) return file.fail({errno, std::generic_category()});
    if (!CopyContents(run, from.get(), 0, static_cast<uint64_t>(item.size), file)) return;
    file.keep();
    std::error_code ignored;
    std::filesystem::remove(source, ignored);  // makes room for the next
}
