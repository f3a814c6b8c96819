/*
 * Converts the program's UTF-8 strings, numbers and times to the engine's tagged values and back.
 * The setters fill a Value in the engine's layout, and the reading methods go by its type. Texts
 * pass through toWide and fromWide in both directions. newText, asText and the destructor must
 * agree on one block layout, because the pointer handed out lies behind a length field.
 */
#include "engine/bridge/values.h"

#include <cstdlib>
#include <cstring>
#include <new>

#include "common/archives/entry.h"
#include "common/text/utf.h"

namespace sz {

namespace {

constexpr char32_t firstByte = 0xEF80, lastByte = 0xEFFF;  // stand for the bytes 80 to FF

std::string narrow(std::wstring_view text, bool withBytes, bool& hasBytes) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) {
        const char32_t letter = TakeUtf16(text);
        const bool isByte = letter >= firstByte && letter <= lastByte;
        hasBytes |= isByte;
        if (isByte && withBytes)
            result += static_cast<char>(letter & 0xFF);
        else
            AppendUtf8(result, letter);
    }
    return result;
}

}  // namespace

std::wstring toWide(std::string_view text) {
    std::wstring wide;
    wide.reserve(text.size());
    while (!text.empty()) {
        // Taken before TakeUtf8 moves the text on. A lone byte E9 becomes U+EFE9.
        const char32_t asByte = 0xEF00 | static_cast<uint8_t>(text[0]);
        AppendUtf16(wide, TakeUtf8(text).value_or(asByte));
    }
    return wide;
}

std::string fromWide(std::wstring_view text) {
    bool hasBytes = false;
    std::string plain = narrow(text, false, hasBytes);
    if (!hasBytes) return plain;
    // The same letters may stand for themselves. They are bytes when the way back leads to them.
    std::string bytes = narrow(text, true, hasBytes);
    // U+EFE9 alone gives the byte E9, which leads back to U+EFE9, so the byte is returned. U+EFC3
    // U+EFA9 would give C3 A9, but that is UTF-8 for U+00E9, so the letters stay.
    return toWide(bytes) == text ? bytes : plain;
}

Text newText(std::string_view text) {
    const std::wstring wide = toWide(text);
    // Counts bytes and leaves out the final zero: "ab" has the length 8 in a block of 4 + 8 + 4
    // bytes.
    const auto length = static_cast<uint32_t>(wide.size() * sizeof(wchar_t));
    char* block = static_cast<char*>(malloc(sizeof length + length + sizeof(wchar_t)));
    if (!block) throw std::bad_alloc();
    memcpy(block, &length, sizeof length);
    memcpy(block + sizeof length, wide.c_str(), length + sizeof(wchar_t));
    return reinterpret_cast<Text>(block + sizeof length);
}

// The block begins 4 bytes before the text. A value that was moved from is Empty and frees
// nothing.
OwnValue::~OwnValue() {
    if (type == Textual && text) free(reinterpret_cast<char*>(text) - sizeof(uint32_t));
}

void OwnValue::set(Value& value, bool truth) {
    value.type = Bool;
    value.truth = truth ? -1 : 0;
}

void OwnValue::set(Value& value, uint32_t number) {
    value.type = Number;
    value.number = number;
}

void OwnValue::set(Value& value, uint64_t number) {
    value.type = Long;
    value.number = number;
}

void OwnValue::set(Value& value, std::string_view text) {
    // The text comes first: if newText throws, the type does not yet claim one. An earlier text is
    // not freed here, so the value must not own one.
    value.text = newText(text);
    value.type = Textual;
}

void OwnValue::setTime(Value& value, FileTime time) {
    // The value stays as it was, so an empty one remains empty.
    if (time == NoTime) return;
    value.type = Time;
    value.number = ToWindowsTime(time);
}

std::optional<uint64_t> OwnValue::asNumber() const {
    switch (type) {
        case Byte:
            return number & 0xFF;
        case Short:
            return number & 0xFFFF;
        case Number:
            return number & 0xFFFFFFFF;
        case Long:
            return number;
        default:
            return std::nullopt;
    }
}

std::string OwnValue::asText() const {
    if (type != Textual || !text) return {};
    uint32_t length = 0;
    // The stored length decides, not the final zero, so zeros inside the text survive.
    memcpy(&length, reinterpret_cast<const char*>(text) - sizeof length, sizeof length);
    return fromWide({text, length / sizeof(wchar_t)});
}

FileTime OwnValue::asTime(uint8_t& timeKind) const {
    constexpr uint16_t unixSeconds = 1, dosTime = 2, wholeSeconds = 16;
    if (type != Time || number == 0) return NoTime;
    timeKind = precision == dosTime                                    ? TimeDos
               : precision == unixSeconds || precision == wholeSeconds ? TimeUnix
                                                                       : TimeWindows;
    const FileTime time = FromWindowsTime(number);
    // Windows time counts steps of 100 ns. The extra field holds what is below one step, so 100 or
    // more is ignored.
    return time == NoTime ? NoTime : time + (nanoseconds < 100 ? nanoseconds : 0);
}

}  // namespace sz
