#pragma once

#include <cstdint>
#include <string>

// Bits one after another, the highest of each byte first.
class LzhBitString {
public:
    void put(unsigned count, uint64_t value) {  // up to 32 bits, nothing above them
        m_pending = m_pending << count | value;
        m_used += count;
        while (m_used >= 32) {
            m_used -= 32;
            const uint32_t word = __builtin_bswap32(static_cast<uint32_t>(m_pending >> m_used));
            m_bytes.append(reinterpret_cast<const char*>(&word), sizeof word);
        }
    }
    void append(const LzhBitString& other) {
        size_t at = 0;
        for (; at + 4 <= other.m_bytes.size(); at += 4) {
            uint32_t word;
            __builtin_memcpy(&word, other.m_bytes.data() + at, sizeof word);
            put(32, __builtin_bswap32(word));
        }
        if (other.m_used) put(other.m_used, other.m_pending & ((uint64_t{1} << other.m_used) - 1));
    }
    uint64_t length() const { return m_bytes.size() * 8 + m_used; }
    // The whole bytes so far; the rest stays.
    std::string takeBytes() {
        std::string taken = std::move(m_bytes);
        m_bytes.clear();
        return taken;
    }
    std::string finish() {  // the last byte is filled up
        while (m_used >= 8) {
            m_used -= 8;
            m_bytes += static_cast<char>(m_pending >> m_used);
        }
        if (m_used) m_bytes += static_cast<char>(m_pending << (8 - m_used));
        m_used = 0;
        return takeBytes();
    }

private:
    std::string m_bytes;  // a multiple of 4
    uint64_t m_pending = 0;
    unsigned m_used = 0;  // so many low bits of it count
};
