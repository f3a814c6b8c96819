/*
 * Turns bytes into UTF-16 and back without loss, and UTF-16 into the bytes of a file and back.
 * What has to be escaped becomes one lone low surrogate, which the way back recognizes by the
 * missing high surrogate before it.
 */
#include "common/files/wide_text.h"

#include "common/text/coding.h"

namespace {

constexpr char16_t firstHighSurrogate = 0xD800, escapeBase = 0xDC00;

// The length of the valid character at the start; 0 when there is none.
size_t characterLength(std::string_view text) {
    // The shortest valid prefix is one character, as UTF-8 has no character that begins with
    // another.
    for (size_t length = 1; length <= 4 && length <= text.size(); ++length) {
        if (IsValidUtf8(text.substr(0, length))) return length;
    }
    return 0;
}

// The thumbs-up sign is D83D DC4D: its second unit lies in the range of escapes, but ends a pair
// and stays text.
bool isEscape(std::u16string_view text, size_t at) {
    const bool endsPair = at > 0 && text[at - 1] >= firstHighSurrogate && text[at - 1] < escapeBase;
    return text[at] > escapeBase && text[at] <= escapeBase + 0xFF && !endsPair;
}

}  // namespace

std::u16string ToWideText(std::string_view text, std::string_view escaped) {
    if (text.find_first_of(escaped) == text.npos && IsValidUtf8(text)) return Utf8ToUtf16(text);
    std::u16string wide;
    while (!text.empty()) {
        // A lone byte E9 has length 0 and becomes U+DCE9; FromWideText subtracts DC00 and has E9
        // again.
        const size_t length = escaped.find(text.front()) == escaped.npos ? characterLength(text) : 0;
        if (length == 0)
            wide += static_cast<char16_t>(escapeBase + static_cast<unsigned char>(text.front()));
        else
            wide += Utf8ToUtf16(text.substr(0, length));
        text.remove_prefix(length == 0 ? 1 : length);
    }
    return wide;
}

std::string FromWideText(std::u16string_view text) {
    std::string bytes;
    size_t start = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        if (!isEscape(text, at)) continue;
        bytes += Utf16ToUtf8(text.substr(start, at - start));
        bytes += static_cast<char>(text[at] - escapeBase);
        start = at + 1;
    }
    return bytes + Utf16ToUtf8(text.substr(start));
}

std::string WideTextToBytes(std::u16string_view text) {
    std::string bytes(WideTextMark);
    for (const char16_t unit : text) {
        bytes += static_cast<char>(unit & 0xFF);
        bytes += static_cast<char>(unit >> 8);
    }
    return bytes;
}

std::u16string WideTextFromBytes(std::string_view bytes) {
    const size_t low = bytes.starts_with(WideTextMark) ? 0 : 1;
    const auto byte = [&](size_t at) { return static_cast<unsigned char>(bytes[at]); };
    std::u16string text;
    // Starts behind the mark. FE FF 00 41 gives low = 1, so 41 is the low byte and the unit is
    // U+0041. An odd last byte is dropped.
    for (size_t at = 2; at + 1 < bytes.size(); at += 2)
        text += static_cast<char16_t>(byte(at + low) | byte(at + 1 - low) << 8);
    return text;
}
