#include "engine/frontend/thai_name.h"

#include <cstdint>

// In the Thai code page all consonants and many vowels are what half-width Katakana are in the Japanese one. Thai is
// told by its spelling: a vowel or tone stands only at a consonant. Half-width words alone can look like that. So some
// of them must read as Kanji, or a consonant as a full stop or comma in front of a letter.

namespace {

enum class Sign { None, Consonant, VowelInFront, VowelAround, VowelBehind, Tone, Repetition };

Sign signOf(char byte) {
    const auto letter = static_cast<uint8_t>(byte);
    if (letter >= 0xA1 && letter <= 0xCE) return Sign::Consonant;
    if (letter == 0xCF || letter == 0xE6) return Sign::Repetition;  // or an abbreviation
    if (letter == 0xD0 || letter == 0xD2 || letter == 0xD3 || letter == 0xE5) return Sign::VowelBehind;
    if (letter == 0xD1 || (letter >= 0xD4 && letter <= 0xDA) || letter == 0xE7) return Sign::VowelAround;
    if (letter >= 0xE0 && letter <= 0xE4) return Sign::VowelInFront;
    return letter >= 0xE8 && letter <= 0xED ? Sign::Tone : Sign::None;
}

bool mayFollow(Sign before, Sign sign) {
    if (before == Sign::VowelInFront) return sign == Sign::Consonant;
    switch (sign) {
        case Sign::VowelAround:
            return before == Sign::Consonant;
        case Sign::Tone:
            return before == Sign::Consonant || before == Sign::VowelAround;
        case Sign::VowelBehind:
            return before == Sign::Consonant || before == Sign::Tone || before == Sign::VowelBehind;
        default:
            return true;
    }
}

}  // namespace

bool IsThaiName(std::string_view name) {
    constexpr int fewest = 3;  // rare Kanji, as in "茱萸", have two by chance
    constexpr int fewestWithMark = 2;
    constexpr uint8_t firstKanji = 0xE0, fullStop = 0xA1, comma = 0xA4, firstLetter = 0xA6;
    int vowelsAndTones = 0;
    bool hasKanji = false, hasMarkInWord = false;
    uint8_t last = 0;
    Sign before = Sign::None;
    for (const char byte : name) {
        const Sign sign = signOf(byte);
        if ((sign == Sign::None && byte & 0x80) || !mayFollow(before, sign)) return false;
        vowelsAndTones += sign != Sign::None && sign != Sign::Consonant && sign != Sign::Repetition;
        const auto letter = static_cast<uint8_t>(byte);
        hasKanji |= letter >= firstKanji;
        hasMarkInWord |= (last == fullStop || last == comma) && letter >= firstLetter;
        before = sign;
        last = letter;
    }
    const bool isMeantSo = hasKanji ? vowelsAndTones >= fewest : hasMarkInWord && vowelsAndTones >= fewestWithMark;
    return isMeantSo && before != Sign::VowelInFront;
}
