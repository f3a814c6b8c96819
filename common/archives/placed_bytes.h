#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>

// Some bytes of a file, at any place. The numbers in it may say anything: what lies outside reads as nothing or 0.
class Bytes {
public:
    Bytes() = default;
    explicit Bytes(std::string_view bytes) : m_bytes(bytes) {}

    size_t size() const { return m_bytes.size(); }
    std::string_view text() const { return m_bytes; }
    std::string_view part(size_t offset, size_t length) const {
        return m_bytes.substr(std::min(offset, m_bytes.size()), length);
    }
    Bytes from(size_t offset) const { return Bytes(part(offset, m_bytes.size())); }

    template <typename Record>
    Record record(size_t offset) const {
        Record record{};
        if (has(offset, sizeof record)) memcpy(&record, m_bytes.data() + offset, sizeof record);
        return record;
    }
    uint8_t at(size_t offset) const { return record<uint8_t>(offset); }
    uint16_t u16(size_t offset) const { return record<uint16_t>(offset); }  // little-endian, as those below
    uint32_t u32(size_t offset) const { return record<uint32_t>(offset); }
    uint64_t u64(size_t offset) const { return record<uint64_t>(offset); }

    bool has(size_t offset, size_t length) const {
        return offset <= m_bytes.size() && length <= m_bytes.size() - offset;
    }
    // A literal may hold zero bytes; its own end mark does not count.
    template <size_t N>
    bool has(size_t offset, const char (&literal)[N]) const {
        return part(offset, N - 1) == std::string_view(literal, N - 1);
    }
    template <size_t N>
    bool starts(const char (&literal)[N]) const {
        return has(0, literal);
    }

private:
    std::string_view m_bytes;
};
