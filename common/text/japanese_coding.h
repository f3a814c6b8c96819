#pragma once

#include <cstdint>
#include <string_view>

// By how many bits a text in an old Japanese coding is likelier EUC-JP than Shift_JIS: below zero it is the latter.
// Many bytes are letters in both, but one of the readings has rare Kanji, or half-width Katakana that make no word.
int LikelierEucJp(std::string_view bytes);

// One or two bytes of Shift_JIS.
inline std::string_view OldJapaneseLetter(std::string_view text, size_t at) {
    constexpr uint8_t firstHalfWidth = 0xA0, lastHalfWidth = 0xDF;
    const auto lead = static_cast<uint8_t>(text[at]);
    return text.substr(at, lead > 0x80 && (lead < firstHalfWidth || lead > lastHalfWidth) ? 2 : 1);
}

// How rare a half-width letter is in names, in bits, behind the byte `before`, which is 0 where a word begins.
int RarityOfHalfWidth(char letter, char before);
