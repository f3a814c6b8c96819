/*
 * Turns what a mail header says, such as a file's name, into UTF-8 text. HeaderParameter cuts a
 * raw value out of the header. FileNameInHeader tries the "name*" forms first and falls back to
 * plain "name=", whose encoded words go through DecodeHeaderWords. Both ways undo the escapes or
 * Base64 first and then give the bytes to toUtf8, since a charset applies to bytes. Nothing is
 * kept between calls, but HeaderParameter returns a view into the caller's header, which must
 * outlive it.
 */
#include "app/tools/decode/mime_headers.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <utility>

#include "app/tools/decode/base64.h"
#include "common/text/coding.h"

namespace {

// "=E6" is a byte where the mark is "=".
std::string decodeEscapes(std::string_view text, char mark) {
    constexpr size_t escapeLength = 3;
    std::string bytes;
    while (!text.empty()) {
        uint8_t byte = text.front();
        const char* const end = text.data() + std::min(escapeLength, text.size());
        // from_chars has to reach `end`, so "=E6" gives 230 and uses up three characters. A mark
        // that ends the text leaves nothing to read: `byte` keeps the mark, and one character is
        // removed.
        const bool isEscape = byte == mark && std::from_chars(text.data() + 1, end, byte, 16).ptr == end;
        bytes += static_cast<char>(byte);
        text.remove_prefix(isEscape ? end - text.data() : 1);
    }
    return bytes;
}

std::string decodeQuoted(std::string_view text) {
    std::string withBlanks(text);
    // This comes before the escapes are decoded: "a_b=5Fc" becomes "a b_c", while the other order
    // would turn the coded underscore into a blank, too.
    std::ranges::replace(withBlanks, '_', ' ');
    return decodeEscapes(withBlanks, '=');
}

// 0 when it is not known. ISO-8859-1 means the page of Windows that contains it, as in browsers. The others of its
// family, and those of Windows, are numbered: "iso-8859-2" is 28592, and "windows-1251" is 1251.
int codePageOf(std::string_view charset) {
    constexpr std::pair<std::string_view, int> pages[] = {
        {"iso-8859-1", 1252}, {"shift_jis", 932},      {"windows-31j", 932}, {"euc-jp", 51932},       {"gb2312", 936},
        {"gbk", 936},         {"gb18030", 54936},      {"tis-620", 874},     {"iso-8859-8-i", 28598}, {"big5", 950},
        {"euc-kr", 949},      {"ks_c_5601-1987", 949}, {"koi8-r", 20866}};
    constexpr std::pair<std::string_view, int> families[] = {{"iso-8859-", 28590}, {"windows-", 0}};
    charset = charset.substr(0, charset.find('*'));  // a language may follow: "iso-8859-1*fr"
    for (const auto& [name, page] : pages) {
        // Without equal sizes "iso-8859-15" would match "iso-8859-1" and get 1252 in place of
        // 28590 + 15 = 28605.
        if (charset.size() == name.size() && StartsWithWord(charset, name)) return page;
    }
    for (const auto& [name, base] : families) {
        int number = 0;
        const char* const end = charset.data() + charset.size();
        if (StartsWithWord(charset, name) && std::from_chars(charset.data() + name.size(), end, number).ptr == end)
            return base + number;
    }
    return 0;
}

// Bytes in a charset that is not known here, or that are none of its text, stay as they are.
std::string toUtf8(std::string bytes, std::string_view charset) {
    if (StartsWithWord(charset, "iso-2022-jp")) return DecodeText(bytes, TextCoding::Jis);
    // UTF-8 is in neither table, so it gets 0 and its bytes are returned unchanged.
    const int page = codePageOf(charset);
    bool lossy = false;
    std::string text = page ? DecodeText(bytes, page, &lossy) : std::string();
    return page && !lossy ? text : bytes;
}

// "name*=utf-8'ja'%E6%97%A5.txt", which a long name has in pieces: "name*0*=utf-8'ja'%E6%97%A5; name*1=.txt".
std::string extendedName(std::string_view header) {
    const std::string_view whole = HeaderParameter(header, "name*=");
    std::string name = decodeEscapes(whole, '%');
    // The first number with neither form ends the name. Only pieces with "*=" are percent-coded.
    // The charset waits until all are joined, so a letter split between two pieces is whole by
    // then.
    for (int piece = 0; whole.empty(); ++piece) {
        const std::string key = "name*" + std::to_string(piece);
        const std::string_view coded = HeaderParameter(header, key + "*="), plain = HeaderParameter(header, key + "=");
        if (coded.empty() && plain.empty()) break;
        name.append(decodeEscapes(coded, '%')).append(plain);
    }
    if (whole.empty() && FindWord(header, "name*0*=") == header.npos) return name;
    // In "utf-8'ja'x" the quotes are at 5 and 8, so the name starts at 9. Without a quote `npos` +
    // 1 wraps to 0, and the second search fails as well.
    const size_t languageAt = name.find('\''), languageEnd = name.find('\'', languageAt + 1);
    return languageEnd == name.npos ? name : toUtf8(name.substr(languageEnd + 1), name.substr(0, languageAt));
}

// A quote within the value has a backslash in front. In Shift_JIS that may also be half of the last letter.
size_t closingQuote(std::string_view value) {
    size_t end = value.find('"', 1);
    // A quote at the very end stops the loop before value[end + 1] is read. So does `npos`, with
    // which the caller takes the rest of the header.
    while (end < value.size() - 1 && value[end - 1] == '\\' &&
           std::string_view(";\r\n").find(value[end + 1]) == value.npos)
        end = value.find('"', end + 1);
    return end;
}

}  // namespace

bool StartsWithWord(std::string_view text, std::string_view start) {
    return text.size() >= start.size() && strncasecmp(text.data(), start.data(), start.size()) == 0;
}

size_t FindWord(std::string_view text, std::string_view word) {
    const auto isSame = [](char letter, char wanted) {
        return letter == wanted || (letter >= 'A' && letter <= 'Z' && letter - 'A' + 'a' == wanted);
    };
    const auto at = std::search(text.begin(), text.end(), word.begin(), word.end(), isSame);
    return at == text.end() ? text.npos : at - text.begin();
}

std::string_view HeaderParameter(std::string_view header, std::string_view key) {
    // The key is also found inside a longer one, so "name=" serves "filename=", too.
    const size_t at = FindWord(header, key);
    if (at == header.npos) return {};
    const std::string_view value = header.substr(at + key.size());
    if (value.starts_with('"')) return value.substr(1, closingQuote(value) - 1);
    return value.substr(0, value.find_first_of("\";\r\n"));
}

std::string FileNameInHeader(std::string_view header) {
    std::string name = extendedName(header);
    if (name.empty()) name = DecodeHeaderWords(HeaderParameter(header, "name="));
    for (size_t at = 0; (at = name.find("\\\"", at)) != name.npos; ++at) name.erase(at, 1);
    return name;
}

std::string DecodeHeaderWords(std::string_view text) {
    std::string decoded;
    while (true) {
        const size_t word = std::min(text.find("=?"), text.size());  // plain text may stand in front
        decoded += text.substr(0, word);
        text.remove_prefix(word);
        const size_t charsetEnd = text.find('?', 2);
        if (charsetEnd == text.npos) break;
        const bool isQuoted = StartsWithWord(text.substr(charsetEnd), "?q?");
        // Any other coding ends the loop, and the rest, later words included, is appended as it
        // stands.
        if (!isQuoted && !StartsWithWord(text.substr(charsetEnd), "?b?")) break;
        // The search starts behind the coding, as the "?=" in "?Q?=E6" is no end. Without an end,
        // the rest of the text is taken.
        const size_t start = charsetEnd + 3, end = text.find("?=", start);
        decoded += toUtf8((isQuoted ? decodeQuoted : Base64Decode)(text.substr(start, end - start)),
                          text.substr(2, charsetEnd - 2));
        text = end == text.npos ? std::string_view() : text.substr(end + 2);
        // Blanks between two encoded words are dropped, so that a text split over both joins up;
        // those in front of plain text stay.
        if (const size_t next = text.find_first_not_of(" \t"); next != text.npos && text.substr(next).starts_with("=?"))
            text.remove_prefix(next);
    }
    return decoded.append(text);
}
