/*
 * Takes numbers and texts from a run of bytes, one behind the other, and in the other direction
 * appends them to a string. A read that finds too little clears m_complete for good, so a parser
 * can read a whole header and ask ok() once at the end. Numbers are copied as they lie in memory,
 * so their byte order is the machine's.
 */
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// Reads little-endian numbers from a header. Beyond the end everything is 0 and ok() turns false.
class ByteReader {
public:
    // Only a view: the bytes must outlive the reader and the texts it hands out.
    explicit ByteReader(std::string_view bytes) : m_bytes(bytes) {}

    uint8_t u8() { return number<uint8_t>(); }
    uint16_t u16() { return number<uint16_t>(); }
    uint32_t u32() { return number<uint32_t>(); }
    uint64_t u64() { return number<uint64_t>(); }
    std::string_view text(size_t length) {
        // Asked for 10 bytes with 4 left, it gives those 4, and ok() is false from then on.
        if (length > left()) {
            m_complete = false;
            length = left();
        }
        const std::string_view part = m_bytes.substr(m_at, length);
        m_at += length;
        return part;
    }
    std::string_view textUpToZero() {
        const size_t length = m_bytes.substr(m_at).find('\0');
        if (length == m_bytes.npos) {
            m_complete = false;
            m_at = m_bytes.size();
            return {};
        }
        const std::string_view part = text(length);
        // Steps over the zero, which is not part of the text. An empty text is valid and leaves
        // ok() as it was.
        ++m_at;
        return part;
    }
    void skip(size_t length) { text(length); }
    size_t left() const { return m_bytes.size() - m_at; }
    size_t position() const { return m_at; }
    bool ok() const { return m_complete; }

private:
    template <typename Number>
    Number number() {
        Number value = 0;
        if (sizeof value > left()) {
            m_complete = false;
            // To the end, so that a smaller number read next does not come from the leftover
            // bytes.
            m_at = m_bytes.size();
            return 0;
        }
        memcpy(&value, m_bytes.data() + m_at, sizeof value);
        m_at += sizeof value;
        return value;
    }

    std::string_view m_bytes;
    size_t m_at = 0;
    bool m_complete = true;
};

// Builds a header of little-endian numbers.
class ByteWriter {
public:
    ByteWriter& u8(uint8_t value) { return number(value); }
    ByteWriter& u16(uint16_t value) { return number(value); }
    ByteWriter& u32(uint32_t value) { return number(value); }
    ByteWriter& u64(uint64_t value) { return number(value); }
    ByteWriter& text(std::string_view value) {
        bytes += value;
        return *this;
    }
    std::string bytes;

private:
    template <typename Number>
    ByteWriter& number(Number value) {
        bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
        return *this;
    }
};
