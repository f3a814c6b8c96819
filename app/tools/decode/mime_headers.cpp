#include "app/tools/decode/mime_headers.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cstdint>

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
        const bool isEscape = byte == mark && std::from_chars(text.data() + 1, end, byte, 16).ptr == end;
        bytes += static_cast<char>(byte);
        text.remove_prefix(isEscape ? end - text.data() : 1);
    }
    return bytes;
}

std::string decodeQuoted(std::string_view text) {
    std::string withBlanks(text);
    std::ranges::replace(withBlanks, '_', ' ');
    return decodeEscapes(withBlanks, '=');
}

// "name*=utf-8'ja'%E6%97%A5.txt", which a long name has in pieces: "name*0*=utf-8'ja'%E6%97%A5; name*1=.txt".
std::string extendedName(std::string_view header) {
    const std::string_view whole = HeaderParameter(header, "name*=");
    std::string name = decodeEscapes(whole, '%');
    for (int piece = 0; whole.empty(); ++piece) {
        const std::string key = "name*" + std::to_string(piece);
        const std::string_view coded = HeaderParameter(header, key + "*="), plain = HeaderParameter(header, key + "=");
        if (coded.empty() && plain.empty()) break;
        name.append(decodeEscapes(coded, '%')).append(plain);
    }
    if (whole.empty() && header.find("name*0*=") == header.npos) return name;
    const size_t languageAt = name.find('\''), languageEnd = name.find('\'', languageAt + 1);
    return languageEnd == name.npos ? name : name.substr(languageEnd + 1);
}

}  // namespace

bool StartsWithWord(std::string_view text, std::string_view start) {
    return text.size() >= start.size() && strncasecmp(text.data(), start.data(), start.size()) == 0;
}

std::string_view HeaderParameter(std::string_view header, std::string_view key) {
    const size_t at = header.find(key);
    if (at == header.npos) return {};
    const std::string_view value = header.substr(at + key.size());
    if (value.starts_with('"')) return value.substr(1, value.find('"', 1) - 1);
    return value.substr(0, value.find_first_of("\";\r\n"));
}

std::string FileNameInHeader(std::string_view header) {
    const std::string name = extendedName(header);
    return name.empty() ? DecodeHeaderWords(HeaderParameter(header, "name=")) : name;
}

std::string DecodeHeaderWords(std::string_view text) {
    std::string decoded;
    while (text.starts_with("=?")) {
        const size_t charsetEnd = text.find('?', 2);
        if (charsetEnd == text.npos) break;
        const bool isQuoted = StartsWithWord(text.substr(charsetEnd), "?q?");
        if (!isQuoted && !StartsWithWord(text.substr(charsetEnd), "?b?")) break;
        const size_t start = charsetEnd + 3, end = text.find("?=", start);
        const std::string bytes = (isQuoted ? decodeQuoted : Base64Decode)(text.substr(start, end - start));
        decoded += StartsWithWord(text, "=?iso-2022-jp") ? DecodeText(bytes, TextCoding::Jis) : bytes;
        text = end == text.npos ? std::string_view() : text.substr(end + 2);
        if (const size_t next = text.find_first_not_of(" \t"); next != text.npos && text.substr(next).starts_with("=?"))
            text.remove_prefix(next);
    }
    return decoded.append(text);
}
