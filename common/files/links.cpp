#include "common/files/links.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "common/base/last_error.h"
#include "common/files/folders.h"

namespace fs = std::filesystem;

bool LeadsUp(const fs::path& path) {
    std::error_code ignored;
    if (!fs::is_symlink(fs::symlink_status(path, ignored))) return false;
    const auto target = ResolveLinkTarget(path), place = ResolveLinkTarget(path.parent_path());
    return target && place && (*place / "").string().starts_with((*target / "").string());
}

bool StandsForUnreadable(const fs::path& path) {
    std::error_code ignored;
    return fs::read_symlink(path, ignored).native().starts_with("unsupported reparse ");
}

bool IsNameOfStream(const fs::path& path) {
    const std::string& name = path.native();
    return name.starts_with("/dev/fd/") || name.starts_with("/dev/std") || name.starts_with("/proc/self/fd/");
}

bool MakeLinkAt(int folder, const std::string& name, const std::string& target, std::error_code& reason) {
    reason.clear();
    if (symlinkat(target.c_str(), folder, name.c_str()) == 0) return true;
    reason = lastError();
    // On a file manager's SFTP folders the link is made, but shown as what it leads to, which the kernel takes for a
    // failure. A name that was there before would have been told as such.
    struct stat made = {};
    if (reason == std::errc::io_error && fstatat(folder, name.c_str(), &made, AT_SYMLINK_NOFOLLOW) == 0 &&
        !S_ISLNK(made.st_mode))
        reason.clear();
    return !reason;
}
