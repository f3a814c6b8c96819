#pragma once

#include <cstdint>
#include <string>
#include <system_error>

#include "common/base/descriptor.h"

constexpr uint64_t SectorSize = 2048;

// An image as a stretch of bytes.
class DiscFile {
public:
    bool open(const std::string& path, std::error_code& reason);
    // Exactly that stretch; false when some of it lies outside the image or cannot be read.
    bool read(uint64_t at, uint64_t length, std::string& bytes) const;
    bool holds(uint64_t at, uint64_t length) const { return at <= total && length <= total - at; }
    uint64_t size() const { return total; }
    int descriptor() const { return file.get(); }

private:
    Descriptor file;
    uint64_t total = 0;
};
