#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <system_error>
#include <utility>

#include "common/base/descriptor.h"

constexpr uint64_t SectorSize = 2048;

// An image as a stretch of bytes. All places count from the disc's first sector, which may lie further on in the
// file, or in front of it.
class DiscFile {
public:
    // Without a session it is the last one.
    bool open(const std::string& path, std::error_code& reason, std::optional<uint64_t> session = {},
              uint64_t begin = 0);
    // Exactly that stretch; false when some of it lies outside the image or cannot be read.
    bool read(uint64_t at, uint64_t length, std::string& bytes) const;
    // One of the descriptors at the beginning of the session. One that was lost is all zeros, as in copies of scratched
    // discs. False behind the last that may be there.
    bool readDescriptor(uint64_t number, std::string& sector) const;
    bool holds(uint64_t at, uint64_t length) const {
        return at >= m_firstSession * SectorSize && at <= m_total && length <= m_total - at;
    }
    uint64_t size() const { return m_total; }  // with what a copy that begins with a later session lacks in front
    int descriptor() const { return m_file.get(); }
    // What to add to a place to get that in the file. For such a copy it is below zero, and so very large.
    uint64_t begin() const { return m_begin; }
    // A disc can be written to again. Each such session describes all files anew, also those that stay where they are.
    // This is the sector where the one that is read begins.
    uint64_t session() const { return m_session; }
    // Of those that the copy has. False when it is there.
    bool goToFirstSession() { return std::exchange(m_session, m_firstSession) != m_firstSession; }

private:
    Descriptor m_file;
    uint64_t m_begin = 0, m_total = 0, m_firstSession = 0, m_session = 0;
};
