#include "common/files/windows_share.h"

#include <linux/magic.h>
#include <sys/vfs.h>

#include <cstdint>

bool IsOnWindowsShare(const std::filesystem::path& path) {
    struct statfs disk = {};
    if (statfs(path.c_str(), &disk) != 0) return false;
    const auto type = static_cast<uint32_t>(disk.f_type);
    return type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC;
}
