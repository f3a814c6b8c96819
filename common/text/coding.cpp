/*
 * Converts between UTF-8 and older codings. A coding or a page number chooses the way: UTF-8 is
 * checked and repaired here, page 720 has a table, JIS goes by way of CP932, and other pages go to
 * iconv converters that each thread keeps open. Names that tell no coding use the page from the
 * settings. `lossy` is set to true at a loss and never set back, so one flag can gather several
 * calls, and the caller has to give it its first value.
 */
#include "common/text/coding.h"

#include <iconv.h>

#include <cerrno>
#include <map>
#include <memory>

#include "common/settings/profile.h"
#include "common/text/utf.h"

namespace {

// Number of bytes of the UTF-8 character at the start, 0 when there is none.
size_t utf8Length(std::string_view text) {
    // Behind the end this gives 0, which continues nothing, so a character that is cut off counts
    // as none.
    const auto byte = [&](size_t i) { return i < text.size() ? static_cast<unsigned char>(text[i]) : 0u; };
    const auto follows = [&](size_t i) { return (byte(i) & 0xC0) == 0x80; };
    const unsigned first = byte(0);
    // An empty text gives 1 as well, so the caller has to know that a byte is left.
    if (first < 0x80) return 1;
    // C0 and C1 could only begin longer forms of characters below 0x80.
    if (first >= 0xC2 && first < 0xE0) return follows(1) ? 2 : 0;
    if (first >= 0xE0 && first < 0xF0) {
        // E0 with a second byte below A0 would be a character below U+0800, which has a shorter
        // form. ED with one from A0 on would be a surrogate, U+D800 to U+DFFF.
        const bool overlong = first == 0xE0 && byte(1) < 0xA0;
        const bool surrogate = first == 0xED && byte(1) >= 0xA0;
        return follows(1) && follows(2) && !overlong && !surrogate ? 3 : 0;
    }
    if (first >= 0xF0 && first < 0xF5) {
        // In the same way, F0 8F would stay below U+10000, and F4 90 would be beyond U+10FFFF, the
        // last character there is.
        const bool overlong = first == 0xF0 && byte(1) < 0x90;
        const bool beyond = first == 0xF4 && byte(1) >= 0x90;
        return follows(1) && follows(2) && follows(3) && !overlong && !beyond ? 4 : 0;
    }
    return 0;
}

std::string charsetOf(int codePage) {
    switch (codePage) {
        case 0:
        case 932:
            return "CP932";
        case 65001:
            return "UTF-8";
        case 1200:
            return "UTF-16LE";
        case 1201:
            return "UTF-16BE";
        case 51932:
        case 20932:
            return "EUC-JP-MS";
        case 708:
        case 709:
        case 710:
            return "ASMO-708";
        case 10000:
            return "MACINTOSH";
        case 20866:
            return "KOI8-R";
        case 54936:
            return "GB18030";
        case 20127:
            return "ASCII";
        case 28591:
            return "ISO-8859-1";
        default:
            break;
    }
    // 28592 gives ISO-8859-2 and 28605 gives ISO-8859-15. Any other number becomes a name such as
    // CP437, whether iconv knows it or not; decodeWith and encodeWith deal with those that it
    // doesn't.
    const bool isIso = codePage > 28591 && codePage < 28606;
    return isIso ? "ISO-8859-" + std::to_string(codePage - 28590) : "CP" + std::to_string(codePage);
}

// One converter per thread and pair of charsets; opening one takes longer than converting a name.
class Converter {
public:
    Converter(const std::string& to, const std::string& from) : m_handle(iconv_open(to.c_str(), from.c_str())) {}
    ~Converter() {
        if (known()) iconv_close(m_handle);
    }
    // The handle has one owner, since a copy would close it a second time.
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;

    // iconv_open tells of failure by -1, not by null. Ask this before run, which uses the handle
    // as it is.
    bool known() const { return m_handle != reinterpret_cast<iconv_t>(-1); }

    // `skip` tells how many bytes of the input one substitute stands for.
    std::string run(std::string_view input, std::string_view substitute, size_t (*skip)(std::string_view),
                    bool* lossy) {
        std::string result;
        char buffer[512];
        char* from = const_cast<char*>(input.data());
        size_t left = input.size();
        // Hebrew and Vietnamese letters are held back until the next one, since a mark may follow them. A last round
        // without input gives them, and leaves the converter as new.
        for (bool isLast = false; !isLast;) {
            // Empty input goes straight to the last round.
            isLast = left == 0;
            char* to = buffer;
            size_t room = sizeof buffer;
            const size_t done = iconv(m_handle, isLast ? nullptr : &from, &left, &to, &room);
            // Kept at once, since append may allocate and change errno.
            const int reason = errno;
            result.append(buffer, sizeof buffer - room);
            // E2BIG only means that the buffer is full. iconv has moved `from` and `left` behind
            // what it converted, so the next round goes on from there with an empty buffer.
            if (done == static_cast<size_t>(-1) && reason != E2BIG) {
                if (lossy) *lossy = true;
                result += substitute;
                // At least one byte, or the loop would stay at the same place, and no more than
                // there are. When encoding, an emoji of four bytes is passed as a whole and leaves
                // one "_"; when decoding, each bad byte counts by itself.
                const size_t bytes = std::min(left, std::max<size_t>(skip({from, left}), 1));
                from += bytes;
                left -= bytes;
            }
        }
        return result;
    }

    static Converter& get(const std::string& to, const std::string& from) {
        // A converter keeps state between calls, so two threads can't use one at the same time.
        thread_local std::map<std::pair<std::string, std::string>, std::unique_ptr<Converter>> open;
        auto& converter = open[{to, from}];
        // One that could not be opened is tried again: there may only have been too many open files.
        if (!converter || !converter->known()) converter = std::make_unique<Converter>(to, from);
        return *converter;
    }

private:
    iconv_t m_handle;
};

constexpr std::string_view replacement = "\xEF\xBF\xBD";

std::string decodeWith(std::string_view bytes, const std::string& charset, bool* lossy) {
    Converter& converter = Converter::get("UTF-8", charset);
    // An unknown charset is read as CP932. If even that can't be opened, the bytes come back
    // unchanged and `lossy` is not touched; this comparison also ends the recursion.
    if (!converter.known()) return charset == "CP932" ? std::string(bytes) : decodeWith(bytes, "CP932", lossy);
    return converter.run(
        bytes, replacement, [](std::string_view) -> size_t { return 1; }, lossy);
}

std::string encodeWith(std::string_view text, const std::string& charset, bool* lossy) {
    Converter& converter = Converter::get(charset, "UTF-8");
    if (!converter.known()) return charset == "CP932" ? std::string(text) : encodeWith(text, "CP932", lossy);
    return converter.run(text, "_", utf8Length, lossy);
}

std::string repairUtf8(std::string_view bytes, bool* lossy) {
    std::string result;
    while (!bytes.empty()) {
        // Each byte that begins no character gets a U+FFFD of its own: the cut off E3 81 becomes
        // two.
        const size_t length = utf8Length(bytes);
        if (length) {
            result += bytes.substr(0, length);
        } else {
            result += replacement;
            if (lossy) *lossy = true;
        }
        bytes.remove_prefix(std::max<size_t>(length, 1));
    }
    return result;
}

// JIS is Shift_JIS with its letters of two bytes between escape sequences, each known by its row of 94 and its place
// in that.
constexpr int rowLength = 94, firstInRow = 0x21;

// Counted through all rows. Some letters of Shift_JIS stand behind the last one.
int placeOf(int shiftJis) {
    // Each first byte holds two rows, 188 letters. First bytes run from 81 to 9F and go on at E0,
    // second ones start at 40 and leave out 7F; the two pairs of offsets close these gaps. 93FA,
    // "日", is 18 * 188 + 185 = 3569. First bytes from F0 on give 8836, which is 94 * 94, or more,
    // and so lie behind the rows.
    const int lead = shiftJis >> 8, second = shiftJis & 0xFF;
    return (lead - (lead < 0xA0 ? 0x81 : 0xC1)) * 2 * rowLength + second - (second < 0x7F ? 0x40 : 0x41);
}

// The way back from placeOf, with the gaps put in again: 3569 gives 18 and 185, which are 93 and
// FA.
void appendShiftJis(std::string& text, int place) {
    const int lead = place / (2 * rowLength), second = place % (2 * rowLength);
    text += static_cast<char>(lead + (lead < 0x1F ? 0x81 : 0xC1));
    text += static_cast<char>(second + (second < 0x3F ? 0x40 : 0x41));
}

// The letters that IBM added, as in "髙橋" and "山﨑", are there twice: behind the rows, where the converter writes
// them, and within, where mails have them.
int placeInRows(int shiftJis) {
    // The ends of each range are Shift_JIS behind the rows, and `inRows` is the twin of the first
    // letter.
    constexpr struct {
        int first, last, inRows;
    } lettersOfIbm[] = {{0xFA40, 0xFA49, 0xEEEF}, {0xFA55, 0xFA57, 0xEEFA}, {0xFA5C, 0xFC4B, 0xED40}};
    for (const auto& [first, last, inRows] : lettersOfIbm) {
        // The distance is taken between places, not codes, because codes have gaps. "髙" is FBFC,
        // 347 places behind FA5C; 347 behind ED40 is place 8619, which is row 91, letter 65, or
        // "|b" in JIS.
        if (shiftJis >= first && shiftJis <= last) return placeOf(inRows) + placeOf(shiftJis) - placeOf(first);
    }
    return placeOf(shiftJis);
}

std::string decodeJis(std::string_view bytes, bool* lossy) {
    // Rewrites everything as CP932 first, so that the converter sees plain bytes without escapes.
    enum { Ascii, Kanji, Kana } mode = Ascii;
    std::string old;
    for (size_t i = 0; i < bytes.size(); ++i) {
        if (bytes[i] == '\x1B' && i + 2 < bytes.size()) {
            const std::string_view escape = bytes.substr(i + 1, 2);
            if (escape == "$B" || escape == "$@")
                mode = Kanji;
            else if (escape == "(B" || escape == "(J" || escape == "(H" || escape == "*B")
                mode = Ascii;
            else if (escape == "(I" || escape == "*I")
                mode = Kana;
            else {
                // An unknown escape changes no mode. Its first byte is kept, and the two behind it
                // are read like any others.
                old += bytes[i];
                continue;
            }
            i += 2;
        } else if (mode == Kana && bytes[i] >= 0x21) {
            // The upper half of the page has the same letters: 31 becomes B1, "ｱ".
            old += static_cast<char>(bytes[i] | 0x80);
        } else if (mode == Kanji && bytes[i] >= 0x21 && i + 1 < bytes.size()) {
            // CP932 has no letter that begins with FF, so the conversion at the end makes U+FFFD
            // of it and sets `lossy`.
            constexpr char noLetter = '\xFF';
            // The second byte is used up even if the pair turns out to be none. 46 7C gives row 37
            // and letter 91, place 3569.
            const int row = bytes[i] - firstInRow, letter = bytes[++i] - firstInRow;
            if (row < rowLength && letter >= 0 && letter < rowLength)
                appendShiftJis(old, row * rowLength + letter);
            else
                old += noLetter;
        } else {
            // Spaces and control characters come here in every mode, and so does half a letter at
            // the very end.
            if (bytes[i] == '\n') mode = Ascii;  // every line begins anew
            old += bytes[i];
        }
    }
    return decodeWith(old, "CP932", lossy);
}

std::string encodeJis(std::string_view text, bool* lossy) {
    // What CP932 lacks is already "_" here; the loop below only adds what JIS lacks.
    const std::string old = encodeWith(text, "CP932", lossy);
    std::string result;
    // A reader begins in ASCII too, so a text without Japanese gets no escape at all.
    std::string_view mode = "(B";
    const auto enter = [&](std::string_view wanted) {
        if (mode == wanted) return;
        result += '\x1B';
        result += wanted;
        mode = wanted;
    };
    for (size_t i = 0; i < old.size(); ++i) {
        const auto byte = [&](size_t at) { return static_cast<uint8_t>(old[at]); };
        // Half-width Kana are the single bytes A1 to DF. Other bytes above 80 begin a pair.
        const bool isKana = byte(i) > 0xA0 && byte(i) < 0xE0;
        const bool isPair = byte(i) > 0x80 && !isKana && i + 1 < old.size();
        const int place = isPair ? placeInRows(byte(i) << 8 | byte(i + 1)) : 0;
        if (byte(i) < 0x80) {
            // Line breaks pass here as well, so each line ends in ASCII, as decodeJis expects.
            enter("(B");
            result += old[i];
        } else if (isKana) {
            enter("(I");
            result += static_cast<char>(old[i] & 0x7F);
        } else if (isPair && place < rowLength * rowLength) {
            enter("$B");
            result += static_cast<char>(firstInRow + place / rowLength);
            result += static_cast<char>(firstInRow + place % rowLength);
        } else {  // the users' own letters, which JIS has no place for, or an old control character
            enter("(B");
            result += '_';
            if (lossy) *lossy = true;
        }
        // Steps over the second byte of a pair, also when "_" took its place.
        i += isPair;
    }
    // Whatever is put behind the result must not be read as Kanji.
    enter("(B");
    return result;
}

// The upper half of the page that Arabic Windows names the files in a ZIP archive with. iconv lacks it.
constexpr int arabicDos = 720;
// The place in the table is the byte without its highest bit: "é" is at place 2 and so is byte 82.
// U+FFFD marks bytes that have no letter.
constexpr std::u16string_view arabicDosLetters =
    u"\uFFFD\uFFFD\u00E9\u00E2\uFFFD\u00E0\uFFFD\u00E7"
    u"\u00EA\u00EB\u00E8\u00EF\u00EE\uFFFD\uFFFD\uFFFD"
    u"\uFFFD\u0651\u0652\u00F4\u00A4\u0640\u00FB\u00F9"
    u"\u0621\u0622\u0623\u0624\u00A3\u0625\u0626\u0627"
    u"\u0628\u0629\u062A\u062B\u062C\u062D\u062E\u062F"
    u"\u0630\u0631\u0632\u0633\u0634\u0635\u00AB\u00BB"
    u"\u2591\u2592\u2593\u2502\u2524\u2561\u2562\u2556"
    u"\u2555\u2563\u2551\u2557\u255D\u255C\u255B\u2510"
    u"\u2514\u2534\u252C\u251C\u2500\u253C\u255E\u255F"
    u"\u255A\u2554\u2569\u2566\u2560\u2550\u256C\u2567"
    u"\u2568\u2564\u2565\u2559\u2558\u2552\u2553\u256B"
    u"\u256A\u2518\u250C\u2588\u2584\u258C\u2590\u2580"
    u"\u0636\u0637\u0638\u0639\u063A\u0641\u00B5\u0642"
    u"\u0643\u0644\u0645\u0646\u0647\u0648\u0649\u064A"
    u"\u2261\u064B\u064C\u064D\u064E\u064F\u0650\u2248"
    u"\u00B0\u2219\u00B7\u221A\u207F\u00B2\u25A0\u00A0";

std::string decodeArabicDos(std::string_view bytes, bool* lossy) {
    std::string result;
    for (const char byte : bytes) {
        const bool isAscii = !(byte & 0x80);
        const char16_t letter = isAscii ? static_cast<char16_t>(byte) : arabicDosLetters[byte & 0x7F];
        if (lossy && letter == 0xFFFD) *lossy = true;
        AppendUtf8(result, letter);
    }
    return result;
}

std::string encodeArabicDos(std::string_view text, bool* lossy) {
    std::string result;
    while (!text.empty()) {
        // An invalid byte becomes U+FFFD, which the search below leaves out, so it ends as "_" and
        // not as one of the table's empty places. The limit also keeps out letters beyond 16 bits:
        // cut down by the cast, U+10627 would be found as U+0627.
        const char32_t letter = TakeUtf8(text).value_or(0xFFFD);
        const size_t place =
            letter < 0xFFFD ? arabicDosLetters.find(static_cast<char16_t>(letter)) : std::u16string_view::npos;
        if (letter < 0x80) {
            result += static_cast<char>(letter);
        } else if (place != std::u16string_view::npos) {
            result += static_cast<char>(0x80 | place);
        } else {
            result += '_';
            if (lossy) *lossy = true;
        }
    }
    return result;
}

constexpr std::string_view utf8Mark = "\xEF\xBB\xBF";

std::string markParts(std::string_view path) {
    std::string result;
    // Goes on while `start` equals the size, so a path that ends with a slash has an empty last
    // part. Each slash is written once, with the part before it.
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        const std::string_view part = path.substr(start, end - start);
        if (!IsAscii(part)) result += utf8Mark;
        result += part;
        if (end < path.size()) result += '/';
        start = end + 1;
    }
    return result;
}

// A mark elsewhere than before a part is a character of the text.
std::string withoutMarks(std::string_view path) {
    std::string result;
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        std::string_view part = path.substr(start, end - start);
        // Takes one mark only; a second one behind it belongs to the text.
        if (part.starts_with(utf8Mark)) part.remove_prefix(utf8Mark.size());
        result += part;
        if (end < path.size()) result += '/';
        start = end + 1;
    }
    return result;
}

}  // namespace

bool IsValidUtf8(std::string_view bytes) {
    while (!bytes.empty()) {
        const size_t length = utf8Length(bytes);
        if (!length) return false;
        bytes.remove_prefix(length);
    }
    return true;
}

bool IsAscii(std::string_view bytes) {
    for (const char c : bytes) {
        if (c & 0x80) return false;
    }
    return true;
}

TextCoding GuessTextCoding(std::string_view bytes) {
    // The order matters. JIS consists of ASCII bytes, so its escape is looked for before IsAscii
    // is asked; one that has only Kana escapes is not recognized. Plain ASCII counts as Old, and
    // so do bytes that are not valid UTF-8.
    if (bytes.starts_with(utf8Mark)) return TextCoding::Utf8Mark;
    if (bytes.empty() || bytes[0] == '\0') return TextCoding::Old;
    if (bytes.find("\x1B$") != std::string_view::npos) return TextCoding::Jis;
    return !IsAscii(bytes) && IsValidUtf8(bytes) ? TextCoding::Utf8 : TextCoding::Old;
}

int OldCodePage() {
    return static_cast<int>(GetProfileInt({"Option", "OldCodePage"}));
}

std::string DecodeText(std::string_view bytes, TextCoding coding, bool* lossy) {
    switch (coding) {
        case TextCoding::Guess:
            // The guess is never Guess again, so this calls itself once.
            return DecodeText(bytes, GuessTextCoding(bytes), lossy);
        case TextCoding::Jis:
            return decodeJis(bytes, lossy);
        case TextCoding::EucJp:
            return decodeWith(bytes, "EUC-JP-MS", lossy);
        case TextCoding::Utf8:
            return repairUtf8(bytes, lossy);
        case TextCoding::Utf8Mark:
            return repairUtf8(withoutMarks(bytes), lossy);
        case TextCoding::Old:
            break;
    }
    // ASCII needs neither the settings nor a converter.
    return IsAscii(bytes) ? std::string(bytes) : DecodeText(bytes, OldCodePage(), lossy);
}

std::string EncodeText(std::string_view text, TextCoding coding, bool* lossy) {
    switch (coding) {
        case TextCoding::Jis:
            return encodeJis(text, lossy);
        case TextCoding::EucJp:
            return encodeWith(text, "EUC-JP-MS", lossy);
        case TextCoding::Utf8:
            // Taken as it is: invalid bytes stay, and `lossy` is not touched.
            return std::string(text);
        case TextCoding::Utf8Mark:
            return markParts(text);
        // There are no bytes to guess from when encoding, so this means Old.
        case TextCoding::Guess:
        case TextCoding::Old:
            break;
    }
    return IsAscii(text) ? std::string(text) : EncodeText(text, OldCodePage(), lossy);
}

std::string DecodeText(std::string_view bytes, int codePage, bool* lossy) {
    if (codePage == 65001) return repairUtf8(bytes, lossy);
    return codePage == arabicDos ? decodeArabicDos(bytes, lossy) : decodeWith(bytes, charsetOf(codePage), lossy);
}

std::string EncodeText(std::string_view text, int codePage, bool* lossy) {
    if (codePage == 65001) return std::string(text);
    return codePage == arabicDos ? encodeArabicDos(text, lossy) : encodeWith(text, charsetOf(codePage), lossy);
}

std::optional<char32_t> TakeUtf8(std::string_view& text) {
    const size_t length = utf8Length(text);
    const std::string_view bytes = text.substr(0, length);
    // Takes a byte even when it is invalid, so that loops over a text come to an end. The text
    // must not be empty.
    text.remove_prefix(std::max<size_t>(length, 1));
    if (length == 0) return std::nullopt;
    // By length, the bits of the first byte that belong to the letter. E6 97 A5 gives 6, then 197,
    // then 65E5, which is "日".
    constexpr uint8_t leadBits[] = {0, 0x7F, 0x1F, 0x0F, 0x07};
    char32_t letter = static_cast<uint8_t>(bytes[0]) & leadBits[length];
    for (size_t i = 1; i < length; ++i) letter = letter << 6 | (bytes[i] & 0x3F);
    return letter;
}

void AppendUtf8(std::string& text, char32_t letter) {
    // The number of bytes behind the first. U+00E9 has one: E9 >> 6 is 3, which makes C3, and the
    // lower six bits make A9. Surrogates are not looked for, so a caller has to replace them
    // before.
    const int more = letter < 0x80 ? 0 : letter < 0x800 ? 1 : letter < 0x10000 ? 2 : 3;
    constexpr char32_t leads[] = {0, 0xC0, 0xE0, 0xF0};
    text += static_cast<char>(leads[more] | letter >> 6 * more);
    for (int left = more - 1; left >= 0; --left) text += static_cast<char>(0x80 | (letter >> 6 * left & 0x3F));
}

std::string Utf16ToUtf8(std::u16string_view text) {
    std::string result;
    // Only the least that is needed, since no unit of UTF-16 gives less than one byte.
    result.reserve(text.size());
    while (!text.empty()) AppendUtf8(result, TakeUtf16(text));
    return result;
}

std::u16string Utf8ToUtf16(std::string_view text) {
    std::u16string result;
    // Enough for any text, since no byte gives more than one unit.
    result.reserve(text.size());
    while (!text.empty()) AppendUtf16(result, TakeUtf8(text).value_or(0xFFFD));
    return result;
}
