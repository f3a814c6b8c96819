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
        while (given == filled && step == Step::More) {
            if (filled >= Reach + pieceSize) {
                memmove(window.get(), window.get() + filled - Reach, Reach);
                dropped += filled - Reach;
                given = filled = Reach;
            }
            step = decode();
            if (bits.isOver()) step = Step::Bad;
        }
        if (step == Step::Bad) return -1;
        const size_t length = std::min(room, filled - given);
        memcpy(buffer, window.get() + given, length);
        given += length;
        return static_cast<ptrdiff_t>(length);
    }

protected:
    static constexpr size_t Reach = 65536, LongestCopy = 65538;
    enum class Step { More, End, Bad };

    explicit WindowDecoder(ByteSource& packed)
        : bits(packed), window(new char8_t[Reach + pieceSize + LongestCopy + copyStep]) {
        std::fill_n(window.get(), Reach, 0);
    }

    // Decodes something, but begins nothing new once hasRoom() is false.
    virtual Step decode() = 0;

    bool hasRoom() const { return filled < Reach + pieceSize; }  // for up to LongestCopy bytes
    uint64_t written() const { return dropped + filled - Reach; }
    void put(unsigned byte) { window[filled++] = static_cast<char8_t>(byte); }
    // The distance is 1 to Reach. Zeros stand before the first byte.
    void copy(size_t distance, size_t length) {
        char8_t* to = window.get() + filled;
        const char8_t *from = to - distance, *const end = to + length;
        filled += length;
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
    std::unique_ptr<char8_t[]> window;
    size_t filled = Reach, given = Reach;
    uint64_t dropped = 0;
    Step step = Step::More;
};
