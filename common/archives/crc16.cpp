/*
 * Computes a bit-reflected CRC-16 with tables built at compile time, and joins the CRCs of two
 * neighbouring pieces without their bytes. Both need a CRC with no final inversion: a returned
 * value can go straight back in as `crc` for the next piece.
 */
#include "common/archives/crc16.h"

#include <array>
#include <cstring>

namespace {

constexpr size_t Step = 16;  // bytes looked up at once
using Table = std::array<uint16_t, 256>;

// tables[i][b] is the CRC of byte b with i zero bytes behind it, each table being made from the
// one before.
constexpr std::array<Table, Step> makeTables() {
    std::array<Table, Step> tables{};
    for (unsigned byte = 0; byte < 256; ++byte) {
        unsigned crc = byte;
        for (int i = 0; i < 8; ++i) crc = crc & 1 ? crc >> 1 ^ 0xA001 : crc >> 1;
        tables[0][byte] = static_cast<uint16_t>(crc);
    }
    for (size_t i = 1; i < Step; ++i) {
        for (unsigned byte = 0; byte < 256; ++byte) {
            const uint16_t before = tables[i - 1][byte];
            tables[i][byte] = static_cast<uint16_t>(before >> 8 ^ tables[0][before & 0xFF]);
        }
    }
    return tables;
}

constexpr std::array<Table, Step> tables = makeTables();

// Product of two polynomials modulo the CRC's; bit 15 stands for x to the power of 0.
uint16_t multiply(uint16_t a, uint16_t b) {
    unsigned product = 0;
    for (unsigned bit = 0x8000; bit; bit >>= 1) {
        if (a & bit) product ^= b;
        b = static_cast<uint16_t>(b & 1 ? b >> 1 ^ 0xA001 : b >> 1);
    }
    return static_cast<uint16_t>(product);
}

}  // namespace

uint16_t Crc16(uint16_t crc, std::string_view bytes) {
    const auto* at = reinterpret_cast<const uint8_t*>(bytes.data());
    size_t left = bytes.size();
    for (; left >= Step; at += Step, left -= Step) {
        // The CRC so far touches only the first two bytes. Byte i has Step - 1 - i bytes behind
        // it, hence its table.
        unsigned next = tables[Step - 1][at[0] ^ (crc & 0xFF)] ^ tables[Step - 2][at[1] ^ crc >> 8];
        for (size_t i = 2; i < Step; ++i) next ^= tables[Step - 1 - i][at[i]];
        crc = static_cast<uint16_t>(next);
    }
    for (; left; --left) crc = static_cast<uint16_t>(crc >> 8 ^ tables[0][(crc ^ *at++) & 0xFF]);
    return crc;
}

// Appending n zero bytes multiplies `first` by x^(8n), here by repeated squaring: length 5 is
// binary 101, so x^8 and x^32 are used.
uint16_t JoinCrc16(uint16_t first, uint16_t second, uint64_t secondLength) {
    uint16_t power = 0x0080;  // x to the power of 8: one byte
    for (; secondLength; secondLength >>= 1) {
        if (secondLength & 1) first = multiply(first, power);
        power = multiply(power, power);
    }
    return first ^ second;
}
