#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <string>

#include "common/base/descriptor.h"
#include "common/base/disk_full.h"
#include "common/base/last_error.h"

// Small helpers of the files that write below an open folder.

// A path by which functions that want one reach an open folder.
inline std::string pathOf(const Descriptor& folder) {
    return "/proc/self/fd/" + std::to_string(folder.get());
}

// Gives a file that was opened without a name (O_TMPFILE) one that is free. Through /proc, because naming the open file
// itself takes rights that no usual user has.
inline bool NameOpenFile(const Descriptor& file, const Descriptor& folder, const std::string& name) {
    return linkat(AT_FDCWD, pathOf(file).c_str(), folder.get(), name.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

// Within an open folder. Like renameat(), but it fails with EEXIST where something has the new name.
inline int RenameToFreeName(int folder, const char* from, const char* to) {
    const int moved = renameat2(folder, from, folder, to, RENAME_NOREPLACE);
    if (moved == 0 || errno != EINVAL) return moved;  // not every disk knows the flag
    // A second name is given only where nothing has it, also when somebody else has just taken it.
    if (linkat(folder, from, folder, to, 0) == 0) return unlinkat(folder, from, 0);
    if (errno == EEXIST) return -1;
    if (faccessat(folder, to, F_OK, AT_SYMLINK_NOFOLLOW) != 0) return renameat(folder, from, folder, to);
    errno = EEXIST;
    return -1;
}
