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
    // Whether nobody has written to it between the two, wherever it lies now.
    bool hasContentsOf(const FileStamp& other) const { return size == other.size && writeTime == other.writeTime; }
};

FileStamp fileStamp(const std::string& path);  // all zero when there is no such file
FileStamp StampOf(const struct stat& status);
