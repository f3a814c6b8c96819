#pragma once

#include <linux/magic.h>

#include <algorithm>
#include <array>
#include <cstdint>

// Whether a file system of that type, as `statfs` tells it, is a disk of this machine. Others may get it over a
// network.
inline bool IsOwnDisk(uint64_t type) {
    constexpr std::array<uint32_t, 7> types = {EXT4_SUPER_MAGIC, BTRFS_SUPER_MAGIC, XFS_SUPER_MAGIC,
                                               F2FS_SUPER_MAGIC, TMPFS_MAGIC,       OVERLAYFS_SUPER_MAGIC,
                                               0x2FC12FC1 /* ZFS */};
    return std::ranges::find(types, static_cast<uint32_t>(type)) != types.end();
}
