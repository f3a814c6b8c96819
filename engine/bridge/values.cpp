#include "engine/bridge/values.h"

#include <cstdlib>
#include <cstring>
#include <new>

#include "common/archives/entry.h"

namespace sz {

namespace {

constexpr wchar_t firstByte = 0xEF80, lastByte = 0xEFFF;  // stand for the bytes 80 to FF

// Length of the valid UTF-8 sequence at the front, 0 when there is none.
size_t sequence(std::string_view text, wchar_t& letter) {
    const auto at = [&](size_t i) { return static_cast<uint8_t>(text[i]); };
    const uint8_t lead = at(0);
    const size_t length = lead < 0x80                   ? 1
                          : lead >= 0xC2 && lead < 0xE0 ? 2
                          : lead >= 0xE0 && lead < 0xF0 ? 3
                          : lead >= 0xF0 && lead < 0xF5 ? 4
                                                        : 0;
    if (length == 0 || length > text.size()) return 0;
    uint32_t value = length == 1 ? lead : lead & (0x7Fu >> length);
    for (size_t i = 1; i < length; ++i) {
        if ((at(i) & 0xC0) != 0x80) return 0;
        value = value << 6 | (at(i) & 0x3F);
    }
    constexpr uint32_t least[] = {0, 0, 0x80, 0x800, 0x10000};
    if (value < least[length] || value > 0x10FFFF || (value >= 0xD800 && value < 0xE000)) return 0;
    letter = static_cast<wchar_t>(value);
    return length;
}

void append(std::string& text, uint32_t letter) {
    const auto tail = [&](int shift) { text += static_cast<char>(0x80 | (letter >> shift & 0x3F)); };
    if (letter < 0x80) {
        text += static_cast<char>(letter);
    } else if (letter < 0x800) {
        text += static_cast<char>(0xC0 | letter >> 6);
        tail(0);
    } else if (letter < 0x10000) {
        text += static_cast<char>(0xE0 | letter >> 12);
        tail(6);
        tail(0);
    } else {
        text += static_cast<char>(0xF0 | (letter >> 18 & 7));
        tail(12);
        tail(6);
        tail(0);
    }
}

std::string narrow(std::wstring_view text, bool withBytes, bool& hasBytes) {
    std::string result;
    result.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        uint32_t letter = static_cast<uint32_t>(text[i]);
        if (letter >= 0xD800 && letter < 0xDC00 && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000)
            letter = 0x10000 + ((letter - 0xD800) << 10) + (static_cast<uint32_t>(text[++i]) - 0xDC00);
        const bool isByte = letter >= firstByte && letter <= lastByte;
        hasBytes |= isByte;
        if (isByte && withBytes)
            result += static_cast<char>(letter & 0xFF);
        else
            append(result, letter > 0x10FFFF || (letter >= 0xD800 && letter < 0xE000) ? 0xFFFD : letter);
    }
    return result;
}

}  // namespace

std::wstring toWide(std::string_view text) {
    std::wstring wide;
    wide.reserve(text.size());
    while (!text.empty()) {
        wchar_t letter = 0;
        size_t length = sequence(text, letter);
        if (length == 0) {
            letter = static_cast<wchar_t>(0xEF00 | static_cast<uint8_t>(text[0]));
            length = 1;
        }
        if (letter >= 0x10000) {
            wide += static_cast<wchar_t>(0xD800 + ((letter - 0x10000) >> 10));
            letter = 0xDC00 + (letter & 0x3FF);
        }
        wide += letter;
        text.remove_prefix(length);
    }
    return wide;
}

std::string fromWide(std::wstring_view text) {
    bool hasBytes = false;
    std::string plain = narrow(text, false, hasBytes);
    if (!hasBytes) return plain;
    // The same letters may stand for themselves. They are bytes when the way back leads to them.
    std::string bytes = narrow(text, true, hasBytes);
    return toWide(bytes) == text ? bytes : plain;
}

Text newText(std::string_view text) {
    const std::wstring wide = toWide(text);
    const auto length = static_cast<uint32_t>(wide.size() * sizeof(wchar_t));
    char* block = static_cast<char*>(malloc(sizeof length + length + sizeof(wchar_t)));
    if (!block) throw std::bad_alloc();
    memcpy(block, &length, sizeof length);
    memcpy(block + sizeof length, wide.c_str(), length + sizeof(wchar_t));
    return reinterpret_cast<Text>(block + sizeof length);
}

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
    value.text = newText(text);
    value.type = Textual;
}

void OwnValue::setTime(Value& value, FileTime time) {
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
    return time == NoTime ? NoTime : time + (nanoseconds < 100 ? nanoseconds : 0);
}

}  // namespace sz
