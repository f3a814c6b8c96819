#include "sfx/stub/text.h"

#include <algorithm>

#include "common/archives/bytes.h"
#include "sfx/stub/system.h"

namespace {

bool isUtf8(std::string_view bytes) {
    int following = 0;
    for (const unsigned char byte : bytes) {
        if (following > 0) {
            if ((byte & 0xC0) != 0x80) return false;
            --following;
        } else if (byte >= 0x80) {
            if (byte < 0xC2 || byte > 0xF4) return false;
            following = byte >= 0xF0 ? 3 : byte >= 0xE0 ? 2 : 1;
        }
    }
    return following == 0;
}

void appendUtf8(std::string& text, uint32_t character) {
    constexpr uint8_t leads[] = {0x00, 0xC0, 0xE0, 0xF0};
    const int following = character < 0x80 ? 0 : character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    text += static_cast<char>(leads[following] | character >> 6 * following);
    for (int i = following - 1; i >= 0; --i) text += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
}

}  // namespace

std::string FromUtf16(std::string_view littleEndian) {
    std::string text;
    for (ByteReader units(littleEndian); units.left() >= 2;) {
        uint32_t character = units.u16();
        if (character >> 10 == 0xD800 >> 10 && ByteReader(units).u16() >> 10 == 0xDC00 >> 10)
            character = 0x10000 + ((character & 0x3FF) << 10 | (units.u16() & 0x3FF));
        appendUtf8(text, character >> 11 == 0xD800 >> 11 ? 0xFFFD : character);
    }
    return text;
}

std::string FromStoredName(std::string_view bytes) {
    const std::string decoded = isUtf8(bytes) ? std::string() : DecodeCp932(bytes);
    return decoded.empty() ? std::string(bytes) : decoded;
}

std::string LowerAscii(std::string_view text) {
    std::string lowered(text);
    for (char& c : lowered) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    return lowered;
}

std::string WithoutOuterBlanks(std::string_view password) {
    constexpr std::string_view blanks[] = {" ", "\t", "\r", "\n", "\xC2\xA0", "\xE3\x80\x80"};
    size_t before = 0;
    do {
        before = password.size();
        for (const std::string_view blank : blanks) {
            if (password.starts_with(blank)) password.remove_prefix(blank.size());
            if (password.ends_with(blank)) password.remove_suffix(blank.size());
        }
    } while (password.size() < before);
    return std::string(password);
}

std::string Printable(std::string_view text) {
    std::string shown(text);
    for (size_t i = 0; i < shown.size(); ++i) {
        const auto byte = static_cast<unsigned char>(shown[i]);
        if ((byte < ' ' && byte != '\n') || byte == 0x7F) shown[i] = '?';
        if (byte == 0xC2 && (shown[i + 1] & 0xE0) == 0x80) shown[i] = shown[i + 1] = '?';  // U+0080 to U+009F
    }
    return shown;
}

std::string PathAsUsersWriteIt(std::string path) {
    if (OnWindows) std::ranges::replace(path, '/', '\\');
    return path;
}
