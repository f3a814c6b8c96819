#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

#include "engine/codecs/stream.h"

// Reads a source bit by bit, the highest bit of each byte first. Behind the end come zeros.
class LzhBits {
public:
    LzhBits(ByteSource& source, std::vector<char>& buffer) : m_source(source), m_buffer(buffer) {}

    // Afterwards at least 56 bits can be taken.
    void fill() {
        if (m_end - m_at < 8) return fillSlowly();
        uint64_t next;
        memcpy(&next, m_at, sizeof next);
        m_bits |= __builtin_bswap64(next) >> m_count;
        m_at += (63 - m_count) >> 3;
        m_count |= 56;
    }
    unsigned peek(unsigned wanted) const { return static_cast<unsigned>(m_bits >> 1 >> (63 - wanted)); }
    void drop(unsigned taken) {
        m_bits <<= taken;
        m_count -= taken;
    }
    unsigned take(unsigned wanted) {  // fills by itself
        if (m_count < wanted) fill();
        const unsigned value = peek(wanted);
        drop(wanted);
        return value;
    }
    // More was taken than there is: the data is cut off or damaged.
    bool exhausted() const { return m_zeros > m_count + slack; }

private:
    void fillSlowly() {
        while (m_count <= 56) {
            if (m_at == m_end && !readMore()) {
                m_zeros += 8;
                m_count += 8;
                continue;
            }
            m_bits |= uint64_t{*m_at++} << (56 - m_count);
            m_count += 8;
        }
    }
    bool readMore() {
        const ptrdiff_t length = m_zeros ? 0 : m_source.read(m_buffer.data(), m_buffer.size());
        if (length <= 0) return false;
        m_at = reinterpret_cast<const uint8_t*>(m_buffer.data());
        m_end = m_at + length;
        return true;
    }

    static constexpr uint64_t slack = 64;
    ByteSource& m_source;
    std::vector<char>& m_buffer;
    const uint8_t *m_at = nullptr, *m_end = nullptr;
    uint64_t m_bits = 0, m_zeros = 0;  // zeros: so many bits were made up
    unsigned m_count = 0;
};
