#include "common/files/rename_file.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "common/base/descriptor.h"
#include "common/base/last_error.h"
#include "common/files/folders.h"
#include "common/files/rename_over.h"
#include "common/files/safe_file.h"
#include "common/files/webdav_folder.h"

namespace fs = std::filesystem;

namespace {

// Some file systems know no rename that keeps an existing target. There an empty file or folder, made only when nothing
// of that name exists, holds the place. The file is made without opening it: mounted cloud storage would store it a
// moment after it was closed, in place of what has come there. What cannot make files so leaves a small gap, and so
// does what cannot replace them.
bool renameWithoutReplacing(const fs::path& from, const fs::path& to, std::error_code& reason) {
    if (IsWebDavFolder(from.parent_path())) return RenameInWebDav(from, to) == 0 || failWithLastError(reason);
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL && errno != ENOSYS) return failWithLastError(reason);
    struct stat status = {};
    if (lstat(from.c_str(), &status) != 0) return failWithLastError(reason);
    const bool isFolder = S_ISDIR(status.st_mode);
    const bool isHeld = (isFolder ? mkdir(to.c_str(), 0700) : mknod(to.c_str(), S_IFREG | 0600, 0)) == 0;
    if (!isHeld && (isFolder || errno == EEXIST)) return failWithLastError(reason);
    if (!isHeld && IsThere(to)) {
        reason = std::make_error_code(std::errc::file_exists);
        return false;
    }
    if (rename(from.c_str(), to.c_str()) == 0) return true;
    failWithLastError(reason);
    // A network may lose the answer of a disk that has done it. Then the name belongs to what was moved.
    struct statx left = {};
    const int look = AT_SYMLINK_NOFOLLOW | AT_STATX_FORCE_SYNC;
    if (!isHeld || statx(AT_FDCWD, from.c_str(), look, STATX_BASIC_STATS, &left) != 0) return false;
    if ((isFolder ? rmdir(to.c_str()) : unlink(to.c_str())) != 0) return false;
    // Some SFTP servers let nothing take the place of a file.
    if (rename(from.c_str(), to.c_str()) != 0) return false;
    reason.clear();
    return true;
}

bool isOnFat(const fs::path& path) {
    struct statfs disk = {};
    if (statfs(path.c_str(), &disk) != 0) return false;
    return disk.f_type == MSDOS_SUPER_MAGIC || disk.f_type == EXFAT_SUPER_MAGIC;
}

// FAT frees the place of a replaced file at once, but may write half a minute later where the new one lies: a power cut
// in between leaves neither. As long as the old one is open nothing is freed. The folder goes first, so that the new
// file never has two names on the disk, one of which a repair would empty.
bool replaceFile(const fs::path& from, const fs::path& to, std::error_code& reason, fs::path* stayed) {
    const Descriptor old(isOnFat(to) ? open(to.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC) : -1);
    if (RenameOver(from, to, stayed) != 0) return failWithLastError(reason);
    return !old || (FlushFile(from.has_parent_path() ? from.parent_path() : ".", reason) && FlushFile(to, reason));
}

}  // namespace

bool RenameTo(const fs::path& from, const fs::path& to, bool replaces, std::error_code& reason, fs::path* stayed) {
    return replaces ? replaceFile(from, to, reason, stayed) : renameWithoutReplacing(from, to, reason);
}
