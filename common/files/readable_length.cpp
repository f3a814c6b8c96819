/*
 * Asks fstat for a regular file's length and the driver for a block device's, whose st_size is no
 * help.
 */
#include "common/files/readable_length.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include <cerrno>

// On success `reason` keeps what it had, so the result tells whether it worked.
std::optional<uint64_t> ReadableLength(int descriptor, std::error_code& reason) {
    const auto fail = [&](int number) {
        reason.assign(number, std::generic_category());
        return std::nullopt;
    };
    struct stat status {};
    if (fstat(descriptor, &status) != 0) return fail(errno);
    if (S_ISREG(status.st_mode)) return static_cast<uint64_t>(status.st_size);
    if (!S_ISBLK(status.st_mode)) return fail(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    uint64_t length = 0;
    if (ioctl(descriptor, BLKGETSIZE64, &length) != 0) return fail(errno);
    return length;
}
