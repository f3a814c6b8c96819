#include "common/files/windows_share.h"

#include <linux/magic.h>
#include <sys/vfs.h>

#include <cstdint>
#include <string>
#include <system_error>

bool IsOnWindowsShare(const std::filesystem::path& path) {
    struct statfs disk = {};
    if (statfs(path.c_str(), &disk) != 0) return false;
    const auto type = static_cast<uint32_t>(disk.f_type);
    return type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC;
}

bool IsOnDesktopShare(const std::filesystem::path& path) {
    std::error_code ignored;
    return std::filesystem::weakly_canonical(path, ignored).string().find("/smb-share:") != std::string::npos;
}
