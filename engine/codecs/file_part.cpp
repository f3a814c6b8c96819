#include "engine/codecs/file_part.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "common/base/descriptor.h"
#include "common/text/texts.h"

namespace {

ptrdiff_t readOnce(int file, uint64_t at, char* buffer, size_t room) {
    ptrdiff_t got = 0;
    do {
        got = pread(file, buffer, std::min<size_t>(room, 1 << 30), static_cast<off_t>(at));
    } while (got < 0 && errno == EINTR);
    return got;
}

}  // namespace

// Linux may keep a megabyte of a file as one, and then gives nothing of it in large pieces when a single sector is bad.
ptrdiff_t ReadSome(int file, uint64_t at, char* buffer, size_t room) {
    ptrdiff_t got = readOnce(file, at, buffer, room);
    if (got >= 0 || errno != EIO || room <= DiskPage - at % DiskPage) return got;
    size_t done = 0;
    while (done < room) {
        got = readOnce(file, at + done, buffer + done, std::min(room - done, DiskPage - (at + done) % DiskPage));
        if (got <= 0) break;
        done += static_cast<size_t>(got);
    }
    return done ? static_cast<ptrdiff_t>(done) : got;
}

ptrdiff_t ReadBeforeEnd(int file, uint64_t at, char* buffer, size_t room) {
    const ptrdiff_t got = ReadSome(file, at, buffer, room);
    if (got != 0 || room == 0) return got;
    struct statx now {};  // as the server has it, since the kernel takes that end for the file's
    if (statx(file, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &now) != 0) return -1;
    const bool isMadeUp = now.stx_blocks == 0;  // files of the system may name a size that they do not have
    if (now.stx_size <= at || isMadeUp) return 0;
    const ptrdiff_t more = ReadSome(file, at, buffer, room);  // it may have grown just now
    if (more != 0) return more;
    errno = EIO;
    return -1;
}

size_t ReadUpTo(int file, uint64_t at, char* buffer, size_t length) {
    if (at > INT64_MAX - length) return 0;
    size_t done = 0;
    while (done < length) {
        const ptrdiff_t got = ReadSome(file, at + done, buffer + done, length - done);
        if (got <= 0) break;
        done += got;
    }
    return done;
}

bool ReadAt(int file, uint64_t at, char* buffer, size_t length) {
    return ReadUpTo(file, at, buffer, length) == length;
}

bool IsChanged(int file, uint64_t size, FileTime writeTime) {
    struct stat status {};
    return fstat(file, &status) == 0 &&
           (static_cast<uint64_t>(status.st_size) != size || WriteTimeOf(status) != writeTime);
}

bool IsChanged(const std::string& path, uint64_t size, FileTime writeTime) {
    const Descriptor file(open(path.c_str(), O_PATH | O_CLOEXEC));
    return file && IsChanged(file.get(), size, writeTime);
}

bool GoesOnAt(int file, uint64_t at) {
    char next = 0;
    return ReadAt(file, at, &next, 1);
}

bool HasContents(const std::string& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));  // a pipe must not stop us
    return file && GoesOnAt(file.get(), 0);
}

ptrdiff_t FilePart::read(char* buffer, size_t room) {
    if (m_left == 0 || room == 0) return 0;
    if (m_at > INT64_MAX - m_left) return -1;
    const ptrdiff_t got = ReadSome(m_file, m_at, buffer, std::min<uint64_t>(room, m_left));
    if (got < 0) m_reason = {errno, std::generic_category()};
    if (got <= 0) return -1;
    m_at += got;
    m_left -= got;
    return got;
}

std::string FilePart::trouble() const {
    return m_reason ? SystemErrorText(m_reason) : "";
}
