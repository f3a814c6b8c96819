#pragma once

#include <cstdint>
#include <span>

// Huffman code lengths of up to 16 bits. Symbols that never occur get 0. Gives the number of symbols that do occur; a
// single one keeps length 0, too.
unsigned MakeCodeLengths(std::span<const uint32_t> frequencies, std::span<uint8_t> lengths);

// The codes that decoders find for these lengths.
void MakeCodes(std::span<const uint8_t> lengths, std::span<uint16_t> codes);
