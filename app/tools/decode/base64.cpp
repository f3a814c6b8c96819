/*
 * Decodes Base64 through a table that is built at compile time and shared by both functions. It
 * gives each letter of the alphabet its six bits and marks other characters, except the padding,
 * as foreign.
 */
#include "app/tools/decode/base64.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace {

constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr uint8_t foreign = 0xFF;

constexpr std::array<uint8_t, 256> values = [] {
    std::array<uint8_t, 256> table{};
    table.fill(foreign);
    for (uint8_t value = 0; value < alphabet.size(); ++value) table[static_cast<uint8_t>(alphabet[value])] = value;
    // Padding fills its place with zero bits so that the group still reaches four; `TWE=` counts
    // one padding and gives the two bytes `Ma`.
    table['='] = 0;
    return table;
}();

}  // namespace

std::string Base64Decode(std::string_view text) {
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3);
    uint32_t group = 0;
    int count = 0, padding = 0;
    for (const char character : text) {
        if (character == ' ') continue;
        const uint8_t value = values[static_cast<uint8_t>(character)];
        if (value == foreign) break;
        // `group` needs no reset: older bits move above the lowest 24, and the casts below cut
        // them off.
        group = group << 6 | value;
        padding = character == '=' ? padding + 1 : 0;
        if (++count < 4) continue;
        for (int i = 0; i < 3 - padding; ++i) bytes += static_cast<char>(group >> (16 - 8 * i));
        count = padding = 0;
    }
    return bytes;
}

bool IsBase64(std::string_view text) {
    return std::ranges::none_of(text,
                                [](char character) { return values[static_cast<uint8_t>(character)] == foreign; });
}
