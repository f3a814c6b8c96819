#pragma once

#include <cstdint>
#include <string_view>

// The CRC-16 of LZH archives (ARC's polynomial); begins with 0.
uint16_t Crc16(uint16_t crc, std::string_view bytes);

// The CRC of two pieces behind one another, from their own ones and the length of the second.
uint16_t JoinCrc16(uint16_t first, uint16_t second, uint64_t secondLength);
