#pragma once

#include <string_view>

// A name in UTF-8 that could also be one in an old code page of East Asia, as half-width Katakana: all its letters have
// two bytes from the upper half, and no accented one stands in a Latin word. Or it could have Kanji whose last byte is
// one of ASCII. The other names tell; where none does, an unusual one is hardly UTF-8.
struct Utf8Doubt {
    bool exists = true, isUnusual = false;
    explicit Utf8Doubt(std::string_view name);
};
