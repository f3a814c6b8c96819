/*
 * Writes the bytes in place by seeking to the position first. When opening for writing fails with
 * EOPNOTSUPP, the file is instead rebuilt through SafeFile from the old bytes before the position,
 * the new bytes and the old rest. The copy is committed only after all three parts have succeeded.
 */
#include "common/files/write_into.h"

#include <fcntl.h>

#include <algorithm>
#include <string>

#include "common/base/last_error.h"
#include "common/files/safe_file.h"

namespace fs = std::filesystem;

namespace {

bool copyPart(int from, uint64_t begin, uint64_t end, SafeFile& to, std::error_code& reason) {
    constexpr uint64_t pieceSize = 1 << 20;
    std::string piece(std::min(pieceSize, end - begin), '\0');
    while (begin < end) {
        const ssize_t got = pread(from, piece.data(), std::min(pieceSize, end - begin), static_cast<off_t>(begin));
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) {
            // A read of zero bytes means that the file ended before the range did. It sets no
            // errno, so it gets an error of its own.
            reason = got < 0 ? lastError() : std::make_error_code(std::errc::io_error);
            return false;
        }
        if (!to.write({piece.data(), static_cast<size_t>(got)}, reason)) return false;
        begin += static_cast<uint64_t>(got);
    }
    return true;
}

bool replaceByCopy(const fs::path& path, uint64_t at, std::string_view bytes, std::error_code& reason) {
    const Descriptor old(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    if (!old) {
        reason = lastError();
        return false;
    }
    const uint64_t size = fs::file_size(path, reason);
    if (reason) return false;
    SafeFile fresh(path, reason);
    // With 100 old bytes, 20 new ones at 10 keep 0 to 10 and 30 to 100. At 90 the minimum gives
    // 100, so the last copy is empty and the file grows to 110.
    return fresh && copyPart(old.get(), 0, at, fresh, reason) && fresh.write(bytes, reason) &&
           copyPart(old.get(), std::min(at + bytes.size(), size), size, fresh, reason) && fresh.commit(reason);
}

}  // namespace

bool WriteInto(const fs::path& path, uint64_t at, std::string_view bytes, std::error_code& reason) {
    reason.clear();
    const Descriptor file(open(path.c_str(), O_WRONLY | O_NOFOLLOW | O_CLOEXEC));
    if (!file && errno == EOPNOTSUPP) return replaceByCopy(path, at, bytes, reason);
    if (!file || lseek(file.get(), static_cast<off_t>(at), SEEK_SET) < 0) {
        reason = lastError();
        return false;
    }
    return WriteAll(file.get(), bytes, reason);
}
