#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <string>

#include "common/files/times.h"

// Tells one state of a file from another.
struct FileStamp {
    uint64_t device = 0, inode = 0, size = 0;
    FileTime writeTime = NoTime;
    bool operator==(const FileStamp&) const = default;
};

FileStamp fileStamp(const std::string& path);  // all zero when there is no such file
FileStamp StampOf(const struct stat& status);
