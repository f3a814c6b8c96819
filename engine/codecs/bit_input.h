#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "engine/codecs/bit_buffer.h"
#include "engine/codecs/stream.h"

// The bits of a source. Zeros follow the end, so that a decoder need not ask isOver()
// after every code.
class BitInput : public BitBuffer {
public:
    explicit BitInput(ByteSource& source) : m_source(source), m_bytes(new char[roomSize]) {}

    // At least 56 bits can be looked at and taken afterwards.
    void refill() {
        if (m_end - m_at < 8) return refillSlowly();
        load(m_at);
    }
    void skipToByte() { skip(count % 8); }
    // More was taken than the source had, or it could not be read.
    bool isOver() const { return m_failed || count < m_padding; }

private:
    static constexpr size_t roomSize = 64 * 1024;

    void refillSlowly() {
        for (; count < LeastBits; count += 8) {
            if (m_at == m_end && m_padding == 0) {
                const ptrdiff_t got = m_source.read(m_bytes.get(), roomSize);
                m_failed = got < 0;
                m_at = m_bytes.get();
                m_end = m_at + (m_failed ? 0 : got);
            }
            if (m_at == m_end)
                m_padding += 8;
            else
                buffer |= uint64_t{static_cast<uint8_t>(*m_at++)} << count;
        }
    }

    ByteSource& m_source;
    std::unique_ptr<char[]> m_bytes;
    const char *m_at = nullptr, *m_end = nullptr;
    uint64_t m_padding = 0;  // how many zero bits were put behind the end
    bool m_failed = false;
};
