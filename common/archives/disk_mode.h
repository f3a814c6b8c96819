#pragma once

#include <cstdint>

// With which permissions files and folders of an archive arrive on the disk, from the moment they are made. The user's
// mask holds, too. `stored` is the Unix mode with its type bits; 0: the archive has none.

// One that nobody had any rights to is for its owner only. Others can at least be read by him: old systems have
// programs that one may only run, and what cannot be read goes into no other archive.
constexpr uint32_t FileModeOnDisk(uint32_t stored, bool isReadOnly) {
    constexpr uint32_t permissions = 0777, mayRead = 0400;
    if (stored == 0) return isReadOnly ? 0444 : 0666;
    return stored & permissions ? (stored & permissions) | mayRead : 0600;
}

// An owner can always look into what is his, also where the archive's maker knew only modes of files.
constexpr uint32_t FolderModeOnDisk(uint32_t stored) {
    constexpr uint32_t permissions = 0777, mayEnter = 0500;
    if (stored == 0) return permissions;
    return stored & permissions ? (stored & permissions) | mayEnter : 0700;
}
