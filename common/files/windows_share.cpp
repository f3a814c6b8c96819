/*
 * Tells network shares by the type of the disk under a path, and those of the desktop by their
 * path as well, since FUSE serves many other disks.
 */
#include "common/files/windows_share.h"

#include <linux/magic.h>
#include <sys/vfs.h>

#include <cstdint>
#include <string>
#include <system_error>

namespace fs = std::filesystem;

// 0: nobody knows.
static uint32_t diskType(const fs::path& path) {
    struct statfs disk = {};
    // The cast drops a sign extension, which would spoil the comparison with a magic number whose
    // highest bit is set.
    return statfs(path.c_str(), &disk) == 0 ? static_cast<uint32_t>(disk.f_type) : 0;
}

bool IsOnWindowsShare(const fs::path& path) {
    const uint32_t type = diskType(path);
    return type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC;
}

bool IsOnDesktopShare(const fs::path& path) {
    std::error_code ignored;
    return diskType(path) == FUSE_SUPER_MAGIC &&
           fs::weakly_canonical(path, ignored).string().find("/smb-share:") != std::string::npos;
}
