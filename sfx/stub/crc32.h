#pragma once

#include <cstdint>
#include <string_view>

// The CRC of ZIP; begins with 0.
uint32_t Crc32(uint32_t crc, std::string_view bytes);
