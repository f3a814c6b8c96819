#pragma once

#include <array>

#include "common/files/times.h"

// Both times of a file, as futimens takes them: written then, and read now. Left out, the second would take the first
// with it on many disks outside the kernel, such as exFAT's, encrypted folders and those of virtual machines.
inline std::array<timespec, 2> WrittenAt(FileTime time) {
    return {timespec{0, UTIME_NOW}, ToTimespec(time)};
}
