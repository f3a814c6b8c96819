#pragma once

#include <cstdint>
#include <string>

// Bits one after another, the highest of each byte first.
class LzhBitString {
public:
    void put(unsigned count, uint64_t value) {  // up to 32 bits, nothing above them
        pending = pending << count | value;
        used += count;
        while (used >= 32) {
            used -= 32;
            const uint32_t word = __builtin_bswap32(static_cast<uint32_t>(pending >> used));
            bytes.append(reinterpret_cast<const char*>(&word), sizeof word);
        }
    }
    void append(const LzhBitString& other) {
        size_t at = 0;
        for (; at + 4 <= other.bytes.size(); at += 4) {
            uint32_t word;
            __builtin_memcpy(&word, other.bytes.data() + at, sizeof word);
            put(32, __builtin_bswap32(word));
        }
        if (other.used) put(other.used, other.pending & ((uint64_t{1} << other.used) - 1));
    }
    uint64_t length() const { return bytes.size() * 8 + used; }
    // The whole bytes so far; the rest stays.
    std::string takeBytes() {
        std::string taken = std::move(bytes);
        bytes.clear();
        return taken;
    }
    std::string finish() {  // the last byte is filled up
        while (used >= 8) {
            used -= 8;
            bytes += static_cast<char>(pending >> used);
        }
        if (used) bytes += static_cast<char>(pending << (8 - used));
        used = 0;
        return takeBytes();
    }

private:
    std::string bytes;  // a multiple of 4
    uint64_t pending = 0;
    unsigned used = 0;  // so many low bits of it count
};
