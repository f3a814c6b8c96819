/*
 * Computes the CRC sixteen bytes at a time from tables filled at start, and the remaining bytes
 * singly.
 */
#include "sfx/stub/crc32.h"

#include <cstring>

namespace {

// Made when the program starts, so that they take no room in its file.
struct Tables {
    static constexpr size_t step = 16;  // bytes looked up at once
    uint32_t of[step][256];

    Tables() {
        for (uint32_t byte = 0; byte < 256; ++byte) {
            uint32_t crc = byte;
            for (size_t zeros = 0; zeros < step; ++zeros) {
                for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
                // The CRC of this byte with `zeros` zero bytes behind it.
                of[zeros][byte] = crc;
            }
        }
    }
} const tables;

}  // namespace

// Inverting at both ends lets a result be passed in again to go on with the next bytes.
uint32_t Crc32(uint32_t crc, std::string_view bytes) {
    crc = ~crc;
    for (; bytes.size() >= Tables::step; bytes.remove_prefix(Tables::step)) {
        uint64_t words[2];
        memcpy(words, bytes.data(), sizeof words);
        words[0] ^= crc;
        crc = 0;
#pragma GCC unroll 16
        // The first byte has 15 behind it and so uses of[15]; the last uses of[0].
        for (size_t i = 0; i < Tables::step; ++i)
            crc ^= tables.of[Tables::step - 1 - i][words[i / 8] >> i % 8 * 8 & 0xFF];
    }
    for (const unsigned char byte : bytes) crc = crc >> 8 ^ tables.of[0][(crc ^ byte) & 0xFF];
    return ~crc;
}
