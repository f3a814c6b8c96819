#pragma once

#include <cstddef>
#include <cstdint>

// Code page 932 is compiled in, because iconv in a static program needs the modules of the machine that built it.
// The table has the character of each single byte, then those of each lead byte with the trail bytes from 0x40 on;
// 0 stands for none.
constexpr size_t Cp932FirstTrail = 0x40, Cp932Trails = 0xFD - Cp932FirstTrail, Cp932Leads = 60;
constexpr size_t Cp932TableSize = 256 + Cp932Leads * Cp932Trails;
extern const char16_t Cp932Table[Cp932TableSize];

constexpr bool IsCp932Lead(unsigned byte) {
    return (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC);
}
constexpr size_t Cp932Place(unsigned lead, unsigned trail) {
    return 256 + (lead <= 0x9F ? lead - 0x81 : lead - 0xC1) * Cp932Trails + trail - Cp932FirstTrail;
}
// The bytes of the character at a place of the table, the first one above when there are two.
constexpr unsigned Cp932BytesAt(size_t place) {
    if (place < 256) return static_cast<unsigned>(place);
    const size_t row = (place - 256) / Cp932Trails, column = (place - 256) % Cp932Trails;
    return static_cast<unsigned>((row + (row <= 0x9F - 0x81 ? 0x81 : 0xC1)) << 8 | (column + Cp932FirstTrail));
}
