#include "engine/frontend/copy_contents.h"

#include <algorithm>

#include "engine/codecs/file_part.h"

bool CopyContents(EngineRun& run, int from, uint64_t at, uint64_t length, EntrySink::File& output,
                  std::error_code& reason) {
    constexpr uint64_t pieceSize = 128 * 1024;  // stays in the processor's cache
    std::string piece;
    for (uint64_t done = 0; done < length; done += piece.size()) {
        if (run.cancelled()) return false;
        piece.resize(std::min(pieceSize, length - done));
        if (!ReadAt(from, at + done, piece.data(), piece.size())) {
            reason = std::make_error_code(std::errc::io_error);
            return false;
        }
        if (!output.write(piece)) return false;
        run.advance(piece.size());
    }
    return true;
}
