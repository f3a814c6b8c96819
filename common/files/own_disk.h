#pragma once

#include <linux/magic.h>
#include <sys/vfs.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <filesystem>

// Whether a file system of that type, as `statfs` tells it, is a disk of this machine. Others may get it over a
// network.
inline bool IsOwnDisk(uint64_t type) {
    constexpr std::array<uint32_t, 7> types = {EXT4_SUPER_MAGIC, BTRFS_SUPER_MAGIC, XFS_SUPER_MAGIC,
                                               F2FS_SUPER_MAGIC, TMPFS_MAGIC,       OVERLAYFS_SUPER_MAGIC,
                                               0x2FC12FC1 /* ZFS */};
    return std::ranges::find(types, static_cast<uint32_t>(type)) != types.end();
}

inline bool IsOnOwnDisk(const std::filesystem::path& path) {
    struct statfs disk = {};
    return statfs(path.c_str(), &disk) == 0 && IsOwnDisk(disk.f_type);
}

// Whether the path lies on a share that is mounted outside the kernel, as by SSHFS or a file manager.
inline bool IsOutsideKernel(const std::filesystem::path& path) {
    struct statfs disk = {};
    return statfs(path.c_str(), &disk) == 0 && disk.f_type == FUSE_SUPER_MAGIC;
}
