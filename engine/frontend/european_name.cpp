#include "engine/frontend/european_name.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <array>
#include <bitset>
#include <cctype>
#include <cstdint>
#include <string>
#include <vector>

#include "common/text/coding.h"
#include "common/text/japanese_coding.h"

// Both readings of a name are weighed: each letter beyond ASCII costs about as many bits as it is rare in such names,
// and more where it hardly stands. What both have in common, the letters of ASCII, costs nothing.

namespace {

constexpr int japanese = 932;

bool isSmall(char byte) {
    return byte >= 'a' && byte <= 'z';
}

bool isCapital(char byte) {
    return byte >= 'A' && byte <= 'Z';
}

using KanjiSet = std::bitset<0x10000>;

KanjiSet setOf(std::string_view kanji) {
    const std::string bytes = EncodeText(kanji, japanese);
    KanjiSet known;
    for (size_t at = 0; at + 1 < bytes.size(); at += 2)
        known.set(static_cast<uint8_t>(bytes[at]) << 8 | static_cast<uint8_t>(bytes[at + 1]));
    return known;
}

// Kanji that stand beside Latin words, as in "mac用font", "W杯final", "凛photo" and "data枠". Without this list an
// accented letter would be likelier, since the second byte of most of them is a small letter.
bool joinsLatin(int kanji) {
    static const KanjiSet joining = setOf(
        "用系付人様組度値指行要使出電計縮各格議段図版杯波学核枠逆腕経栄楽影縦没話角休頬墨詰卜貧布兎甲拝擁悦牧瓶航"
        "溝糀鉱縛茎憩恥凛凉檜蘆疥枡麩穢框嗽訛虱栞嬶藺與糯冪册絆黐鐵當穗痂縅諍秣艀軛誂柩麋稷麸蚋枷轅疳詛嫗臑蛆輻"
        "舳轂駟疔孚拇冑冽蔕繞鯣跛鳧鱸艷蓼粳圓櫻黎穰虔");
    return joining[static_cast<size_t>(kanji)];
}

// Common Kanji that stand beside other Kanji, but hardly beside a Latin word. Frequent words read as if they did:
// "Änderung" as "始derung", "École" as "芯ole", "Błąd" as "B挨d" and "för" as "f排".
bool shunsLatin(int kanji) {
    static const KanjiSet shunning = setOf("始屍芯腎薪挨排肱此播芭阿鼠喪壮奏創");
    return shunning[static_cast<size_t>(kanji)];
}

// Signs of the first row. Brackets stand in pairs, and so do their codes. An apostrophe is
// followed by "s" or the like, or stands behind one letter, as in "d’amour".
int rarityOfSign(std::string_view name, size_t at) {
    constexpr int paired = 7, sign = 13, alone = 21;
    constexpr char bar = 0x62, firstQuote = 0x65, apostrophe = 0x66, lastBracket = 0x7A;
    const char second = name[at + 1];
    if (second == bar && at + 2 < name.size() && isSmall(name[at + 2])) return alone;  // "über" reads as "｜er"
    if (second < firstQuote || second > lastBracket) return sign;
    const char partner[] = {name[at], static_cast<char>(second % 2 ? second + 1 : second - 1)};
    if (name.find(std::string_view(partner, sizeof partner)) != name.npos) return paired;
    if (second != apostrophe) return alone;
    constexpr size_t longestEnding = 2;
    const std::string_view behind = name.substr(at + 2);
    const auto end = std::ranges::find_if_not(behind, isSmall);
    const bool isEnding = static_cast<size_t>(end - behind.begin()) <= longestEnding;
    const bool isBehindOne = at == 1 || (at > 1 && !isSmall(name[at - 2]) && !isCapital(name[at - 2]));
    return isEnding || isBehindOne ? paired : sign;
}

// A letter of two bytes. `before` is the letter of ASCII in front of it, or 0.
int rarityOfPair(std::string_view name, size_t at, char before) {
    constexpr int kana = 7, joining = 8, fullWidth = 10, number = 11, single = 13, commonKanji = 13, unit = 17,
                  added = 17, rareKanji = 20, never = 25;
    constexpr int firstKana = 0x829F, firstUnit = 0x875F, firstRareKanji = 0x989F;
    const auto lead = static_cast<uint8_t>(name[at]);
    const int letter = lead << 8 | static_cast<uint8_t>(name[at + 1]);
    const bool isBehindLatin = isSmall(before) || isCapital(before);
    const bool isWithinLatin = isBehindLatin && at + 2 < name.size() && isSmall(name[at + 2]);
    switch (lead) {
        case 0x81:
            return rarityOfSign(name, at);
        case 0x82:
            return letter >= firstKana ? kana : isBehindLatin ? 2 * fullWidth : fullWidth;
        case 0x83:
            return isWithinLatin ? 2 * kana + 2 : kana;
        case 0x84:
            return isBehindLatin ? never : single;  // Russian, as in "(ﾟдﾟ)"
        case 0x87:
            return letter < firstUnit ? number : isBehindLatin ? never : unit;
        case 0xED:
        case 0xEE:
            return never;  // the same as those that were added behind them
        default:
            break;
    }
    // But one letter behind it is the rest of a word: "Chaîne" reads as "Cha系e".
    const bool isRest =
        isWithinLatin && (at + 3 >= name.size() || !std::isalnum(static_cast<unsigned char>(name[at + 3])));
    if (joinsLatin(letter) && !isRest) return joining;
    const char next = at + 2 < name.size() ? name[at + 2] : '\0';
    const bool isStrange = shunsLatin(letter) && (isSmall(next) || (isBehindLatin && !(next & 0x80)));
    return lead > 0xEE ? added : letter < firstRareKanji && !isStrange ? commonKanji : rareKanji;
}

// Words in both scripts are mostly set apart.
int rarityBesideLatin(char before, char next) {
    constexpr int withinWord = 12, behindCapital = 8, behindWord = 3, beforeWord = 4;
    if (isSmall(next)) return isSmall(before) ? withinWord : isCapital(before) ? behindCapital : beforeWord;
    return isSmall(before) || isCapital(before) ? behindWord : 0;
}

int rarityAsJapanese(std::string_view name) {
    constexpr int inText = 4, aloneBesideLatin = 6, mark = 7;
    constexpr char dot = '\xA5';                        // stands between words, as in "web･mail"
    constexpr std::string_view marks = "\xA5\xDE\xDF";  // with which faces are drawn, as "(･∀･)" and "(ﾟдﾟ)"
    int sum = 0;
    std::string_view before;
    for (size_t at = 0; at < name.size(); at += before.size()) {
        const std::string_view letter = OldJapaneseLetter(name, at);
        const char ascii = before.empty() || before[0] & 0x80 ? '\0' : before[0];
        const char next = at + letter.size() < name.size() ? name[at + letter.size()] : '\0';
        if (letter[0] & 0x80) {
            const int besideLatin = letter[0] == dot ? 0 : rarityBesideLatin(ascii, next);
            sum += besideLatin;
            if (letter.size() == 2) {
                sum += rarityOfPair(name, at, ascii) - (before.size() == 2 ? inText : 0);
            } else {
                const bool isHalfWidth = before.size() == 1 && (before[0] & 0x80);
                const bool isAlone = !isHalfWidth && !(next & 0x80);
                const bool isOfFace = !isHalfWidth && besideLatin == 0 && marks.find(letter[0]) != marks.npos;
                sum += isOfFace ? mark : RarityOfHalfWidth(letter[0], isHalfWidth ? before[0] : '\0');
                if (besideLatin > 0 && isAlone) sum += aloneBesideLatin;
            }
        }
        before = letter;
    }
    return sum;
}

struct Language {
    std::u16string_view frequent, rare;  // its small letters beyond ASCII
    std::vector<int> pages;
};

constexpr int dosWestern = 850, western = 1252, mac = 10000, dosCentral = 852, central = 1250, dosTurkish = 857,
              turkish = 1254, dosRussian = 866, russian = 1251, dosGreek = 737, greek = 1253, dosArabic = 720,
              arabic = 1256;

const Language languages[] = {
    {u"äöüß", u"", {dosWestern, western, mac}},             // German
    {u"é", u"èàêçîôûëïùâœ’", {dosWestern, western, mac}},   // French
    {u"áéíóñ", u"úüç", {dosWestern, western, mac}},         // Spanish
    {u"ãçáéíó", u"õúâêôà", {dosWestern, western, mac}},     // Portuguese
    {u"à", u"èìòùé", {dosWestern, western, mac}},           // Italian
    {u"åäöø", u"æé", {dosWestern, western, mac}},           // Danish, Finnish, Norwegian and Swedish
    {u"ąćęłńóśźż", u"", {dosCentral, central}},             // Polish
    {u"áčěéířšůýž", u"ďňóťúľĺŕôä", {dosCentral, central}},  // Czech and Slovak
    {u"áéíóöőü", u"úű", {dosCentral, central}},             // Hungarian
    {u"čšž", u"ćđ", {dosCentral, central}},                 // Croatian and Slovene
    {u"ăâîşţ", u"", {dosCentral, central}},                 // Romanian
    {u"çğıöşü", u"", {dosTurkish, turkish}},
    {u"абвгдеёжзийклмнопрстуфхцчшщъыьэюяєіїґ", u"", {dosRussian, russian}},
    {u"αβγδεζηθικλμνξοπρσςτυφχψωάέήίόύώ", u"", {dosGreek, greek}},
    {u"ءآأؤإئابةتثجحخدذرزسشصضطظعغفقكلمنهوىي", u"", {dosArabic, arabic}},
};

// The letters of one language in one of its pages.
class Alphabet {
public:
    Alphabet(const Language& language, int page);
    int page() const { return m_page; }
    // Gives up when it is more than `most`.
    int rarity(std::string_view name, int most) const;

private:
    enum class Kind : uint8_t { Other, Frequent, Rare, Capital };

    Kind kindOf(char byte) const;
    int rarityOfAscii(char byte, char before, char next) const;
    int rarityOfLetter(std::string_view name, size_t at) const;

    std::array<Kind, 0x80> m_kinds{};
    int m_page;
    bool m_isLatin;
    int m_rarityOfPage;
};

Alphabet::Alphabet(const Language& language, int page)
    : m_page(page),
      m_isLatin(language.frequent[0] < u'α'),
      m_rarityOfPage(page == mac                             ? 3
                     : page == dosWestern || page == western ? 0
                                                             : 1) {
    const auto isOneOf = [](std::u16string_view letters, char16_t letter) {
        return letters.find(letter) != letters.npos;
    };
    std::string bytes;  // with a blank behind each, since one of them may be no letter of the page
    for (size_t i = 0; i < m_kinds.size(); ++i) bytes += {static_cast<char>(i | 0x80), ' '};
    const std::u16string letters = Utf8ToUtf16(DecodeText(bytes, page));
    for (size_t i = 0; i < m_kinds.size(); ++i) {
        const char16_t letter = letters[2 * i];
        const auto small = static_cast<char16_t>(u_tolower(letter));
        const bool isFrequent = isOneOf(language.frequent, small);
        if (isFrequent || isOneOf(language.rare, small))
            m_kinds[i] = small != letter ? Kind::Capital : isFrequent ? Kind::Frequent : Kind::Rare;
    }
}

Alphabet::Kind Alphabet::kindOf(char byte) const {
    if (byte & 0x80) return m_kinds[byte & 0x7F];
    return isSmall(byte) ? Kind::Frequent : isCapital(byte) ? Kind::Capital : Kind::Other;
}

// Of the second byte of a Japanese letter. Names have hardly any signs within words, and no capitals.
int Alphabet::rarityOfAscii(char byte, char before, char next) const {
    constexpr int usual = 4, strange = 12, never = 40;
    if (byte == '\\') return never;
    const bool isWithinWord = isCapital(byte) && (kindOf(before) != Kind::Capital || isSmall(next));
    return std::isalnum(static_cast<unsigned char>(byte)) && !isWithinWord ? usual : strange;
}

int Alphabet::rarityOfLetter(std::string_view name, size_t at) const {
    constexpr int frequent = 5, rare = 8, capital = 8, ofOtherScript = 7, strange = 16, never = 40;
    constexpr int first = 4, second = 3, third = 13;  // in a row, which accented letters seldom stand in
    const Kind kind = kindOf(name[at]);
    if (kind == Kind::Other) return never;
    const char before = at > 0 ? name[at - 1] : '/', next = at + 1 < name.size() ? name[at + 1] : '/';
    const Kind kindBefore = kindOf(before);
    const bool isCapitalWithin = kind == Kind::Capital && (kindBefore == Kind::Frequent || kindBefore == Kind::Rare);
    if (!m_isLatin) {
        const auto isLatin = [](char byte) { return isSmall(byte) || isCapital(byte); };
        return isCapitalWithin || isLatin(before) || isLatin(next) ? strange : ofOtherScript;
    }
    int sum = isCapitalWithin ? strange : kind == Kind::Capital ? capital : kind == Kind::Rare ? rare : frequent;
    if (before & 0x80)
        sum += at > 1 && name[at - 2] & 0x80 ? third : second;
    else if (kind != Kind::Capital && kindBefore == Kind::Other)
        sum += first;
    return sum;
}

int Alphabet::rarity(std::string_view name, int most) const {
    int sum = m_rarityOfPage;
    for (size_t at = 0; at < name.size() && sum <= most; ++at) {
        if (!(name[at] & 0x80)) continue;
        sum += rarityOfLetter(name, at);
        if (OldJapaneseLetter(name, at).size() < 2) continue;
        ++at;
        const char next = at + 1 < name.size() ? name[at + 1] : '/';
        sum += name[at] & 0x80 ? rarityOfLetter(name, at) : rarityOfAscii(name[at], name[at - 1], next);
    }
    return sum;
}

// Whether the letters beyond ASCII stand in words. The signs of a Japanese text do not: in a European page "1）LHA.EXE"
// reads as "1üjLHA.EXE", and "DOS/V､PC" as "DOS/VñPC". A word like "12ème" may stand among others.
bool standInWords(std::u16string_view text) {
    const auto isAscii = [](char16_t letter) { return letter < 0x80; };
    int words = 0, others = 0;
    for (size_t at = 0, end = 0; at < text.size(); at = end + 1) {
        for (end = at; end < text.size() && u_isalnum(text[end]);) ++end;
        const std::u16string_view word = text.substr(at, end - at);
        if (std::ranges::all_of(word, isAscii)) continue;
        bool isWord = true;
        for (size_t next = 1; next < word.size(); ++next) {
            const char16_t one = word[next - 1], other = word[next];
            const bool isBesideDigit = isAscii(one) != isAscii(other) && (u_isdigit(one) || u_isdigit(other));
            const bool isBehindCapitals = next > 1 && u_isupper(word[next - 2]) && u_isupper(one) && u_islower(other);
            if (isBesideDigit || isBehindCapitals || (u_islower(one) && u_isupper(other))) isWord = false;
        }
        ++(isWord ? words : others);
    }
    return others == 0 || words > others;
}

}  // namespace

std::optional<int> LikelierEuropeanPage(std::string_view name) {
    static const std::vector<Alphabet> alphabets = [] {
        std::vector<Alphabet> all;
        for (const Language& language : languages) {
            for (const int page : language.pages) all.emplace_back(language, page);
        }
        return all;
    }();
    constexpr int clearly = 12;  // since a question about Japanese names is the worse fault
    int most = rarityAsJapanese(name) - clearly;
    std::optional<int> likeliest;
    for (const Alphabet& each : alphabets) {
        const int rarity = each.rarity(name, most);
        if (rarity > most) continue;
        likeliest = each.page();
        most = rarity - 1;
    }
    return likeliest;
}

std::optional<std::string> EuropeanComment(std::string_view stored) {
    constexpr size_t enough = 4096;  // bytes; each sign is looked up in the whole text
    const std::optional<int> page = LikelierEuropeanPage(stored.substr(0, enough));
    if (!page) return {};
    std::string text = DecodeText(stored, *page);
    return standInWords(Utf8ToUtf16(text)) ? std::optional(std::move(text)) : std::nullopt;
}
