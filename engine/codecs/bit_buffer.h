#pragma once

#include <cstdint>
#include <cstring>

// The next bits of a stream, the lowest of each byte first. Those who derive from it know where the bytes come from.
class BitBuffer {
public:
    uint64_t peek() const { return buffer; }
    void skip(unsigned bits) {
        buffer >>= bits;
        count -= bits;
    }
    unsigned take(unsigned bits) {
        const auto value = static_cast<unsigned>(buffer & ((uint64_t{1} << bits) - 1));
        skip(bits);
        return value;
    }

protected:
    static constexpr unsigned LeastBits = 56;

    // Eight bytes must be readable at `at`, which moves behind those that were taken. LeastBits are there afterwards.
    void load(const char*& at) {
        uint64_t word = 0;
        memcpy(&word, at, sizeof word);
        buffer |= word << count;
        at += (63 - count) >> 3;
        count |= LeastBits;
    }

    uint64_t buffer = 0;
    unsigned count = 0;
};
