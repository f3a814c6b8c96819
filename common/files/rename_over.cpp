#include "common/files/rename_over.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "common/files/disk_names.h"
#include "common/files/webdav_folder.h"
#include "common/files/windows_share.h"

namespace fs = std::filesystem;

int RenameOver(const fs::path& from, const fs::path& to, fs::path* stayed) {
    const fs::path folder = to.has_parent_path() ? to.parent_path() : ".";
    const bool isInWebDav = IsWebDavFolder(from.parent_path());
    const auto rename = [&](const fs::path& now, const fs::path& later) {
        return isInWebDav ? RenameInWebDav(now, later) : std::rename(now.c_str(), later.c_str());
    };
    struct stat source = {}, old = {};
    const bool replaces = lstat(from.c_str(), &source) == 0 && !S_ISDIR(source.st_mode) &&
                          lstat(to.c_str(), &old) == 0 && !S_ISDIR(old.st_mode);
    // A name that differs in case only is the file itself.
    const bool isAnother = source.st_dev == old.st_dev && source.st_ino != old.st_ino;
    const bool stepsAside =
        replaces && isAnother && (isInWebDav || IsOnWindowsShare(folder) || IsOnDesktopShare(folder));
    if (!stepsAside) return rename(from, to);

    const fs::path aside = folder / MakeUniqueName(folder, NameWithEnding(to.filename(), ".old"));
    if (rename(to, aside) != 0) return -1;
    // Another computer, which knows none of our locks, may have put a new file there a moment ago.
    struct stat moved = {};
    const bool isOthers = lstat(aside.c_str(), &moved) == 0 && moved.st_size != old.st_size;
    if (isOthers) errno = EBUSY;
    if (!isOthers && rename(from, to) == 0) {
        // Newer servers let it go when the last program closes it.
        if (unlink(aside.c_str()) != 0 && stayed) *stayed = aside;
        return 0;
    }
    const int reason = errno;
    rename(aside, to);
    errno = reason;
    return -1;
}
