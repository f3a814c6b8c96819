#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <system_error>
#include <variant>
#include <vector>

#include "common/base/language.h"
#include "strings_table.h"

// The text of that name in the user's language (common/text/strings.tsv).
std::string GetText(Str text);

// A value for a place in a text: %s, %d, %4.1f, %c and the like.
using TextValue = std::variant<int64_t, uint64_t, double, std::string>;

std::string FormatTextValues(std::string_view pattern, const std::vector<TextValue>& values);

inline TextValue textValue(std::string_view value) {
    return std::string(value);
}
inline TextValue textValue(const std::string& value) {
    return value;
}
inline TextValue textValue(const char* value) {
    return std::string(value);
}
inline TextValue textValue(char value) {
    return std::string(1, value);
}
inline TextValue textValue(double value) {
    return value;
}
template <typename Number>
requires std::is_integral_v<Number> TextValue textValue(Number value) {
    if constexpr (std::is_signed_v<Number>)
        return static_cast<int64_t>(value);
    else
        return static_cast<uint64_t>(value);
}

// The text with the values in the places of its patterns, in order. Values are data: never searched for patterns.
template <typename... Values>
std::string FormatText(Str text, const Values&... values) {
    return FormatTextValues(GetText(text), {textValue(values)...});
}

// The reason in the user's language.
std::string SystemErrorText(const std::error_code& reason);
