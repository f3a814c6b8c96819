/*
 * Reads files in two ways: one that insists on a complete regular file within a limit and tells
 * why it failed, and one that returns whatever a stream yields, without a reason.
 */
#include "common/files/whole_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <sstream>

#include "common/base/descriptor.h"

std::optional<std::string> ReadWholeFile(const std::filesystem::path& path, size_t most, std::error_code& reason) {
    const auto fail = [&](int number) {
        reason = {number, std::generic_category()};
        return std::nullopt;
    };
    // Without O_NONBLOCK, opening a FIFO that has no writer would hang here, before S_ISREG can
    // refuse it.
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status {};
    if (!file || fstat(file.get(), &status) != 0) return fail(errno);
    if (!S_ISREG(status.st_mode)) return fail(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    if (static_cast<size_t>(status.st_size) > most) return fail(EFBIG);
    std::string bytes(static_cast<size_t>(status.st_size), 0);
    // read() may give less than was asked for, so the loop goes on behind what is filled.
    for (size_t filled = 0; filled < bytes.size();) {
        const ssize_t count = read(file.get(), bytes.data() + filled, bytes.size() - filled);
        if (count < 0 && errno == EINTR) continue;
        // A count of 0 means that the file has shrunk since fstat, and half a file must not pass
        // for a whole one.
        if (count <= 0) return fail(count < 0 ? errno : EIO);
        filled += static_cast<size_t>(count);
    }
    return bytes;
}

std::string ReadWhatIsThere(const std::filesystem::path& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return std::move(text).str();
}
