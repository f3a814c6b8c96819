#pragma once

#include <optional>
#include <string>
#include <string_view>

// The steps of conversions between UTF-8 and UTF-16. What is read is taken off the text, which must not be empty.
std::optional<char32_t> TakeUtf8(std::string_view& text);  // nothing: an invalid byte
void AppendUtf8(std::string& text, char32_t letter);

// UTF-16 may also stand in larger units.
template <typename Unit>
char32_t TakeUtf16(std::basic_string_view<Unit>& text) {
    const auto isBetween = [](char32_t unit, char32_t first, char32_t last) { return unit >= first && unit <= last; };
    const auto first = static_cast<char32_t>(text[0]);
    text.remove_prefix(1);
    if (!isBetween(first, 0xD800, 0xDFFF)) return first <= 0x10FFFF ? first : 0xFFFD;
    const auto second = text.empty() ? 0 : static_cast<char32_t>(text[0]);
    if (first > 0xDBFF || !isBetween(second, 0xDC00, 0xDFFF)) return 0xFFFD;
    text.remove_prefix(1);
    return 0x10000 + ((first - 0xD800) << 10) + (second - 0xDC00);
}
template <typename Unit>
void AppendUtf16(std::basic_string<Unit>& text, char32_t letter) {
    if (letter < 0x10000) {
        text += static_cast<Unit>(letter);
    } else {
        text += static_cast<Unit>(0xD800 + ((letter - 0x10000) >> 10));
        text += static_cast<Unit>(0xDC00 + (letter & 0x3FF));
    }
}
