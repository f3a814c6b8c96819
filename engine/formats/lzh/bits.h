#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

#include "engine/codecs/stream.h"

// Reads a source bit by bit, the highest bit of each byte first. Behind the end come zeros.
class LzhBits {
public:
    LzhBits(ByteSource& source, std::vector<char>& buffer) : source(source), buffer(buffer) {}

    // Afterwards at least 56 bits can be taken.
    void fill() {
        if (end - at < 8) return fillSlowly();
        uint64_t next;
        memcpy(&next, at, sizeof next);
        bits |= __builtin_bswap64(next) >> count;
        at += (63 - count) >> 3;
        count |= 56;
    }
    unsigned peek(unsigned wanted) const { return static_cast<unsigned>(bits >> 1 >> (63 - wanted)); }
    void drop(unsigned taken) {
        bits <<= taken;
        count -= taken;
    }
    unsigned take(unsigned wanted) {  // fills by itself
        if (count < wanted) fill();
        const unsigned value = peek(wanted);
        drop(wanted);
        return value;
    }
    // More was taken than there is: the data is cut off or damaged.
    bool exhausted() const { return zeros > count + slack; }

private:
    void fillSlowly() {
        while (count <= 56) {
            if (at == end && !readMore()) {
                zeros += 8;
                count += 8;
                continue;
            }
            bits |= uint64_t{*at++} << (56 - count);
            count += 8;
        }
    }
    bool readMore() {
        const ptrdiff_t length = zeros ? 0 : source.read(buffer.data(), buffer.size());
        if (length <= 0) return false;
        at = reinterpret_cast<const uint8_t*>(buffer.data());
        end = at + length;
        return true;
    }

    static constexpr uint64_t slack = 64;
    ByteSource& source;
    std::vector<char>& buffer;
    const uint8_t *at = nullptr, *end = nullptr;
    uint64_t bits = 0, zeros = 0;  // zeros: so many bits were made up
    unsigned count = 0;
};
