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
    bool holds(uint64_t at, uint64_t length) const { return at <= m_total && length <= m_total - at; }
    uint64_t size() const { return m_total; }
    int descriptor() const { return m_file.get(); }

private:
    Descriptor m_file;
    uint64_t m_total = 0;
};
