#include "app/tools/sfx/sfx_options.h"

#include <cstring>

#include "common/text/coding.h"

namespace {

std::string encoded(std::string_view text, bool wide) {
    if (!wide) return EncodeText(text, TextCoding::Old);
    const std::u16string units = Utf8ToUtf16(text);
    return {reinterpret_cast<const char*>(units.data()), units.size() * sizeof(char16_t)};
}

}  // namespace

std::string DecodeSfxText(std::string_view stored, bool wide) {
    if (!wide) return DecodeText(stored, TextCoding::Old);
    std::u16string units(stored.size() / sizeof(char16_t), u'\0');
    memcpy(units.data(), stored.data(), units.size() * sizeof(char16_t));
    return Utf16ToUtf8(units);
}

std::string CutSfxText(std::string_view text, bool wide, size_t most) {
    constexpr size_t longestCharacter = 4;
    const auto continues = [&](size_t at) { return at < text.size() && (text[at] & 0xC0) == 0x80; };
    size_t length = std::min(text.size(), most * longestCharacter);
    while (length > 0 && (continues(length) || encoded(text.substr(0, length), wide).size() > most * (wide ? 2 : 1)))
        --length;
    return std::string(text.substr(0, length));
}

std::string EncodeSfxText(std::string_view text, bool wide, size_t most) {
    return encoded(CutSfxText(text, wide, most), wide);
}
