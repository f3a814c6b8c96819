#include "common/secrets/private_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>

#include "common/files/safe_file.h"

namespace fs = std::filesystem;

bool WritePrivateFile(const fs::path& path, std::string_view bytes, std::error_code& reason) {
    SafeFile file(path, reason);
    if (!file) return false;
    file.keepAttributes();
    fchmod(file.descriptor(), 0600);  // fails only on disks that keep no modes
    return file.write(bytes, reason) && file.commit(reason);
}

std::optional<std::string> ReadWholeFile(const fs::path& path, size_t most, std::error_code& reason) {
    const auto fail = [&](int number) {
        reason = {number, std::generic_category()};
        return std::nullopt;
    };
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status {};
    if (!file || fstat(file.get(), &status) != 0) return fail(errno);
    if (!S_ISREG(status.st_mode)) return fail(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    if (static_cast<size_t>(status.st_size) > most) return fail(EFBIG);
    std::string bytes(static_cast<size_t>(status.st_size), 0);
    for (size_t filled = 0; filled < bytes.size();) {
        const ssize_t count = read(file.get(), bytes.data() + filled, bytes.size() - filled);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return fail(count < 0 ? errno : EIO);
        filled += static_cast<size_t>(count);
    }
    return bytes;
}

Descriptor WaitForLockFile(const fs::path& path, std::error_code& reason) {
    Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    while (file && flock(file.get(), LOCK_EX) != 0) {
        if (errno != EINTR) file.reset();
    }
    if (!file) reason = {errno, std::generic_category()};
    return file;
}
