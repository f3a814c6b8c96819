#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

// What symbols cost when Huffman codes fit their frequencies, for encoders that choose the cheapest way.

// Bits of all of them together.
template <size_t Size>
double CodedBits(const std::array<uint32_t, Size>& counts) {
    double total = 0, sum = 0;
    for (const uint32_t count : counts) {
        if (!count) continue;
        total += count;
        sum += count * std::log2(static_cast<float>(count));
    }
    return total > 0 ? total * std::log2(total) - sum : 0;
}

// Sixteenths of a bit for each symbol. One that has not occurred yet is dear, not impossible.
template <size_t Size>
void SetCodePrices(const std::array<uint32_t, Size>& counts, std::array<uint16_t, Size>& prices) {
    double total = 1;
    for (const uint32_t count : counts) total += count;
    for (size_t i = 0; i < Size; ++i) {
        const double bits = std::log2(total / (counts[i] ? counts[i] : 0.4));
        prices[i] = static_cast<uint16_t>(std::clamp(bits, 0.5, 16.0) * 16);
    }
}
