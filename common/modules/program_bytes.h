#pragma once

#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <string>

#include "common/base/descriptor.h"

// What the file has of the wanted bytes, and never more than a table or a picture of a program can need.
inline std::string ReadProgramBytes(const Descriptor& file, uint64_t offset, uint64_t length) {
    constexpr uint64_t mostBytes = 1 << 20;
    struct stat info {};
    if (fstat(file.get(), &info) != 0 || offset >= static_cast<uint64_t>(info.st_size)) return {};
    std::string bytes(std::min({length, info.st_size - offset, mostBytes}), '\0');
    const ssize_t count = pread(file.get(), bytes.data(), bytes.size(), static_cast<off_t>(offset));
    bytes.resize(count > 0 ? static_cast<size_t>(count) : 0);
    return bytes;
}
