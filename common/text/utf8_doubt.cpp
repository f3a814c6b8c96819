#include "common/text/utf8_doubt.h"

#include <algorithm>
#include <cstdint>
#include <string>
#include <utility>

#include "common/text/coding.h"

namespace {

bool isWithin(char byte, uint8_t least, uint8_t most) {
    return static_cast<uint8_t>(byte) >= least && static_cast<uint8_t>(byte) <= most;
}

bool isLetterOfAscii(char byte) {
    return (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z');
}

// Letters of two bytes in UTF-8 that names are written with: Latin, Greek, Cyrillic, Hebrew and Arabic ones.
bool isUsual(char32_t letter) {
    constexpr std::pair<char32_t, char32_t> usual[] = {{0xA0, 0x17F},  {0x386, 0x3CE}, {0x401, 0x45F},
                                                       {0x5D0, 0x5EA}, {0x621, 0x63A}, {0x641, 0x64A}};
    return std::ranges::any_of(usual, [=](auto range) { return letter >= range.first && letter <= range.second; });
}

// Whether a letter of UTF-8 belongs to the Latin one in front of it: as a mark below it, since a Mac writes "ç" as "c"
// and such a mark, or as in "Hawaiʻi". "ﾌｧ" and the like, which have the same bytes, are no words alone. But a Kanji in
// EUC-JP has them, too, and is one: as in "NPO民".
bool isPartOfLatin(char32_t letter, char before, char next) {
    constexpr char32_t firstMark = 0x323, lastMark = 0x331, okina = 0x2BB, apostrophe = 0x2BC;
    if (!isLetterOfAscii(before)) return false;
    if (letter == okina || letter == apostrophe) return isLetterOfAscii(next);
    return letter >= firstMark && letter <= lastMark && !(next & 0x80);
}

// Whether two Kanji of the old Japanese page read as a letter of three bytes and one of ASCII: "莉子" as "从q". Real
// letters like that, as in "Việt", "Hướng" or "Angela’s", stand behind others, or are marks.
bool mayBeTwoKanji(std::string_view name, size_t at) {
    return at + 3 < name.size() && isWithin(name[at], 0xE0, 0xEA) && isWithin(name[at + 2], 0x81, 0x9F) &&
           isWithin(name[at + 3], 0x40, 0x7E) && !name.substr(at).starts_with("\xE2\x80") &&
           (at == 0 || !(isLetterOfAscii(name[at - 1]) || name[at - 1] & 0x80));
}

// Whether two such Kanji are the better reading: the second one is common, and the letter of UTF-8 is none that
// Japanese names have. But "凛_1", "凛A", "凛b" and "凛birthday" are names.
bool isHardlyUtf8(std::string_view letters) {
    constexpr size_t size = 3;
    constexpr std::string_view firstRare = "\x98\x9F";
    const bool isCommon = isWithin(letters[size - 1], 0x88, 0x97) && isWithin(letters[size], 'd', 'z');
    const bool isInWord = letters.size() > size + 1 && isLetterOfAscii(letters[size + 1]);
    if (!isWithin(letters[0], 0xE3, 0xE9) || !isCommon || isInWord) return false;
    constexpr int japanese = 932;
    bool lossy = false;
    const std::string old = EncodeText(letters.substr(0, size), japanese, &lossy);
    return lossy || old >= firstRare;
}

// Of two bytes.
char32_t letterAt(std::string_view name, size_t at) {
    return static_cast<char32_t>((name[at] & 0x1F) << 6 | (name[at + 1] & 0x3F));
}

enum class Scripts : uint8_t { Latin, One, Two };

Scripts scriptsOf(char32_t letter, char32_t next) {
    constexpr char32_t firstLatin = 0xC0, lastLatin = 0x2AF, firstMark = 0x300, lastMark = 0x36F, widest = 0x100,
                       firstThaana = 0x780;
    const auto [lower, upper] = std::minmax(letter, next);
    if (lower >= firstLatin && upper <= lastLatin) return Scripts::Latin;
    // Any script has signs such as "«", and marks, with which a Mac writes accents.
    const auto isSign = [](char32_t each) { return each < firstLatin || (each >= firstMark && each <= lastMark); };
    // The letters of the Maldives stand right behind the Arabic ones, but in no word with them.
    const bool isNear = upper - lower < widest && (lower < firstThaana) == (upper < firstThaana);
    return isSign(letter) || isSign(next) || isNear ? Scripts::One : Scripts::Two;
}

// Half-width Katakana and Kanji whose last byte is one of ASCII: "ﾘｽﾄ表" reads as "ؽĕ\" and "ﾃｽﾄ用" as "ýėp".
struct KanjiDoubt {
    size_t end = 0;  // where that byte stands, 0 without such Kanji
    bool isUnusual = false;

    // `at`: the letter that has the first half of a Kanji. Words keep to one script, and a Latin one hardly ends there.
    KanjiDoubt(std::string_view name, size_t at) {
        if (at < 2 || !(name[at - 1] & 0x80)) return;
        size_t half = at + 2;
        const auto goesOn = [&] {
            return half < name.size() && isWithin(name[half - 2], 0xC2, 0xDF) && isWithin(name[half - 1], 0x81, 0x9F);
        };
        while (goesOn() && name[half] & 0x80) half += 2;
        if (!goesOn() || !isWithin(name[half], 0x40, 0x7E)) return;
        constexpr std::string_view signs = "@[\\^`{|}~";  // before the extension
        const char next = half + 1 < name.size() ? name[half + 1] : '/';
        const Scripts scripts = scriptsOf(letterAt(name, at - 2), letterAt(name, at));
        const bool isInWord = isLetterOfAscii(name[half]) && isLetterOfAscii(next);
        if (scripts == Scripts::One || (scripts == Scripts::Latin && isInWord)) return;
        end = half;
        isUnusual = scripts == Scripts::Two || (next == '.' && signs.find(name[half]) != signs.npos);
    }
};

}  // namespace

Utf8Doubt::Utf8Doubt(std::string_view name) {
    constexpr char32_t lastLatin = 0x1B0;  // "ư", with which Vietnamese is written
    char32_t first = 0xFFFF, last = 0;
    size_t letters = 0;
    bool hasRare = false;
    for (size_t at = 0; at < name.size() && exists; ++at) {
        if (!(name[at] & 0x80)) continue;
        if (mayBeTwoKanji(name, at)) {
            isUnusual |= isHardlyUtf8(name.substr(at));
            at += 3;
            continue;
        }
        if (const KanjiDoubt kanji(name, at); kanji.end) {
            isUnusual |= kanji.isUnusual;
            at = kanji.end;
            continue;
        }
        exists = isWithin(name[at], 0xC2, 0xDF) && at + 1 < name.size() && isWithin(name[at + 1], 0xA1, 0xBF);
        if (!exists) break;
        const char32_t letter = letterAt(name, at);
        const char before = at ? name[at - 1] : '/', next = at + 2 < name.size() ? name[at + 2] : '/';
        const bool isInWord = isLetterOfAscii(before) || isLetterOfAscii(next);
        const bool isPart = isPartOfLatin(letter, before, next);
        if ((letter <= lastLatin && isInWord) || (isPart && isLetterOfAscii(next))) exists = false;
        hasRare |= !isPart && !isUsual(letter);
        first = std::min(first, letter);
        last = std::max(last, letter);
        ++letters;
        ++at;
    }
    // But a word of them from one script is one, as in Persian and Armenian. Latin ones have letters of ASCII, too, and
    // two letters are one by chance: "ﾕｳﾔｹ" reads as Armenian, and "系统" of the Chinese page as Greek.
    constexpr char32_t firstGreek = 0x370, script = 0xC0;
    constexpr size_t shortestWord = 3;
    isUnusual |= hasRare && (letters < shortestWord || first < firstGreek || last - first >= script);
}
