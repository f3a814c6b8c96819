#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/files/times.h"
#include "engine/bridge/interfaces.h"

// Texts, numbers and times as the 7-Zip engine passes them.

namespace sz {

// The engine wants UTF-16 in its 32-bit characters: of anything larger it would store only the lower half.
// Names that are no UTF-8 keep their bytes: the engine knows such a byte as a character from U+EF80 on.
std::wstring toWide(std::string_view text);
std::string fromWide(std::wstring_view text);

Text newText(std::string_view text);  // for the engine to free

// A value that we made or received; its text is freed with it.
class OwnValue : public Value {
public:
    OwnValue() = default;
    explicit OwnValue(bool value) { set(*this, value); }
    explicit OwnValue(uint32_t value) { set(*this, value); }
    explicit OwnValue(std::string_view value) { set(*this, value); }
    OwnValue(OwnValue&& other) noexcept : Value(other) { other.type = Empty; }
    ~OwnValue();

    static void set(Value& value, bool truth);
    static void set(Value& value, uint32_t number);
    static void set(Value& value, uint64_t number);
    static void set(Value& value, std::string_view text);
    static void setTime(Value& value, FileTime time);

    std::optional<uint64_t> asNumber() const;
    bool asTruth() const { return type == Bool && truth != 0; }
    std::string asText() const;  // empty for other types
    FileTime asTime(uint8_t& timeKind) const;
};

}  // namespace sz
