#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>

#include "engine/codecs/bit_input.h"
#include "engine/codecs/stream.h"

// The base of decoders that make their output of single bytes and of copies of earlier output.
class WindowDecoder : public ByteSource {
public:
    ptrdiff_t read(char* buffer, size_t room) final {
        while (m_given == m_filled && m_step == Step::More) {
            if (m_filled >= Reach + pieceSize) {
                memmove(m_window.get(), m_window.get() + m_filled - Reach, Reach);
                m_dropped += m_filled - Reach;
                m_given = m_filled = Reach;
            }
            m_step = decode();
            if (bits.isOver()) m_step = Step::Bad;
        }
        if (m_step == Step::Bad) return -1;
        const size_t length = std::min(room, m_filled - m_given);
        memcpy(buffer, m_window.get() + m_given, length);
        m_given += length;
        return static_cast<ptrdiff_t>(length);
    }

protected:
    static constexpr size_t Reach = 65536, LongestCopy = 65538;
    enum class Step { More, End, Bad };

    explicit WindowDecoder(ByteSource& packed)
        : bits(packed), m_window(new char8_t[Reach + pieceSize + LongestCopy + copyStep]) {
        std::fill_n(m_window.get(), Reach, 0);
    }

    // Decodes something, but begins nothing new once hasRoom() is false.
    virtual Step decode() = 0;

    bool hasRoom() const { return m_filled < Reach + pieceSize; }  // for up to LongestCopy bytes
    uint64_t written() const { return m_dropped + m_filled - Reach; }
    void put(unsigned byte) { m_window[m_filled++] = static_cast<char8_t>(byte); }
    // The distance is 1 to Reach. Zeros stand before the first byte.
    void copy(size_t distance, size_t length) {
        char8_t* to = m_window.get() + m_filled;
        const char8_t *from = to - distance, *const end = to + length;
        m_filled += length;
        if (distance >= copyStep) {
            for (; to < end; to += copyStep, from += copyStep) memcpy(to, from, copyStep);
        } else if (distance == 1) {
            memset(to, *from, length);
        } else {
            while (to < end) *to++ = *from++;
        }
    }

    BitInput bits;

private:
    static constexpr size_t pieceSize = 256 * 1024, copyStep = 16;

    // Writing a plain char could change any member, and the compiler would load them all again after each byte.
    std::unique_ptr<char8_t[]> m_window;
    size_t m_filled = Reach, m_given = Reach;
    uint64_t m_dropped = 0;
    Step m_step = Step::More;
};
