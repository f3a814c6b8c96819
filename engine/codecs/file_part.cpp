#include "engine/codecs/file_part.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "common/text/texts.h"

namespace {

ptrdiff_t readSome(int file, uint64_t at, char* buffer, size_t room) {
    ptrdiff_t got = 0;
    do {
        got = pread(file, buffer, std::min<size_t>(room, 1 << 30), static_cast<off_t>(at));
    } while (got < 0 && errno == EINTR);
    return got;
}

}  // namespace

bool ReadAt(int file, uint64_t at, char* buffer, size_t length) {
    if (at > INT64_MAX - length) return false;
    while (length) {
        const ptrdiff_t got = readSome(file, at, buffer, length);
        if (got <= 0) return false;
        buffer += got;
        at += got;
        length -= got;
    }
    return true;
}

ptrdiff_t FilePart::read(char* buffer, size_t room) {
    if (left == 0 || room == 0) return 0;
    if (at > INT64_MAX - left) return -1;
    const ptrdiff_t got = readSome(file, at, buffer, std::min<uint64_t>(room, left));
    if (got < 0) reason = {errno, std::generic_category()};
    if (got <= 0) return -1;
    at += got;
    left -= got;
    return got;
}

std::string FilePart::trouble() const {
    return reason ? SystemErrorText(reason) : "";
}
