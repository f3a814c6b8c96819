#include "common/text/japanese_coding.h"

#include <cctype>

namespace {

bool isWithin(uint8_t byte, uint8_t least, uint8_t most) {
    return byte >= least && byte <= most;
}

// Both codings take their letters from the rows of one table, and have half-width Katakana besides.
struct Letter {
    size_t bytes = 0;  // 0: none begins here
    int row = 0;
    uint8_t halfWidth = 0;
};

Letter shiftJisLetter(uint8_t lead, uint8_t second, uint8_t) {
    if (isWithin(lead, 0xA1, 0xDF)) return {1, 0, lead};
    const bool isLead = isWithin(lead, 0x81, 0x9F) || isWithin(lead, 0xE0, 0xEF) || isWithin(lead, 0xFA, 0xFC);
    if (!isLead || !isWithin(second, 0x40, 0xFC) || second == 0x7F) return {};
    return {2, 2 * (lead - (lead < 0xA0 ? 0x81 : 0xC1)) + (second < 0x9F ? 1 : 2)};
}

Letter eucJpLetter(uint8_t lead, uint8_t second, uint8_t third) {
    constexpr uint8_t halfWidth = 0x8E, more = 0x8F, first = 0xA1, last = 0xFE;
    if (lead == halfWidth) return isWithin(second, first, 0xDF) ? Letter{2, 0, second} : Letter{};
    if (!isWithin(second, first, last)) return {};
    if (lead == more) return isWithin(third, first, last) ? Letter{3, second < 0xF3 ? -1 : 0} : Letter{};
    return isWithin(lead, first, last) ? Letter{2, lead - 0xA0} : Letter{};
}

// How rare a letter is in names, in bits.
int rarityInRow(int row) {
    constexpr int kana = 8, sign = 11, commonKanji = 13, other = 19, hardlyUsed = 35;
    if (row < 0) return hardlyUsed;
    if (row == 4 || row == 5) return kana;
    if (row == 1 || row == 3) return sign;
    return row >= 16 && row <= 47 ? commonKanji : other;
}

// A voice mark stands only behind letters that can have one, and no word begins with a dot, "ﾝ", a small letter or a
// long vowel. Of small letters only "ｯ" stands behind another.
int rarityOfHalfWidth(uint8_t letter, uint8_t before) {
    constexpr int wrong = 20, frequent = 5, other = 7, begin = 9;
    constexpr uint8_t dot = 0xA5, firstSmall = 0xA6, lastSmall = 0xAE, longVowel = 0xB0, u = 0xB3, n = 0xDD,
                      voice = 0xDE, halfVoice = 0xDF;
    constexpr std::string_view often =
        "\xDE\xB0\xDD\xC4\xBD\xB8\xBC\xCC\xDF\xB2\xD9\xC0\xAF\xCA\xD7\xD8\xC3\xB6\xB1\xA5";
    const bool isOfH = isWithin(before, 0xCA, 0xCE);
    const bool mayHaveVoice = isOfH || before == u || isWithin(before, 0xB6, 0xC4);
    if ((letter == voice && !mayHaveVoice) || (letter == halfVoice && !isOfH)) return wrong;
    if (before == 0 && letter == dot) return wrong;
    if (isWithin(letter, firstSmall, lastSmall) && isWithin(before, firstSmall, lastSmall + 1)) return wrong;
    const bool isFirst = before == 0 || isWithin(before, 0xA1, dot);
    if (isFirst && (letter == n || (letter > dot && letter <= longVowel))) return wrong;
    return (often.find(static_cast<char>(letter)) != often.npos ? frequent : other) + (before < 0x80 ? begin : 0);
}

int rarity(std::string_view bytes, Letter (*letterOf)(uint8_t, uint8_t, uint8_t)) {
    constexpr int impossible = 1000, wordInEucJp = 8;
    const auto byte = [&](size_t at) { return static_cast<uint8_t>(at < bytes.size() ? bytes[at] : 0); };
    int sum = 0;
    uint8_t before = 0;
    for (size_t at = 0; at < bytes.size();) {
        const bool isAscii = byte(at) < 0x80;
        const Letter letter = isAscii ? Letter{1} : letterOf(byte(at), byte(at + 1), byte(at + 2));
        if (letter.bytes == 0) return impossible;
        if (!isAscii) sum += letter.halfWidth ? rarityOfHalfWidth(letter.halfWidth, before) : rarityInRow(letter.row);
        // Few half-width words are in EUC-JP, where their letters take two bytes. "実写" in Shift_JIS reads as one.
        if (letter.halfWidth && letter.bytes > 1 && before < 0x80) sum += wordInEucJp;
        before = isAscii && std::isalnum(byte(at)) ? byte(at) : letter.halfWidth;
        at += letter.bytes;
    }
    return sum;
}

}  // namespace

int RarityOfHalfWidth(char letter, char before) {
    return rarityOfHalfWidth(static_cast<uint8_t>(letter), static_cast<uint8_t>(before));
}

int LikelierEucJp(std::string_view bytes) {
    return rarity(bytes, shiftJisLetter) - rarity(bytes, eucJpLetter);
}
