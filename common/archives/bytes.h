#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// Reads little-endian numbers from a header. Beyond the end everything is 0 and ok() turns false.
class ByteReader {
public:
    explicit ByteReader(std::string_view bytes) : bytes(bytes) {}

    uint8_t u8() { return number<uint8_t>(); }
    uint16_t u16() { return number<uint16_t>(); }
    uint32_t u32() { return number<uint32_t>(); }
    uint64_t u64() { return number<uint64_t>(); }
    std::string_view text(size_t length) {
        if (length > left()) {
            complete = false;
            length = left();
        }
        const std::string_view part = bytes.substr(at, length);
        at += length;
        return part;
    }
    std::string_view textUpToZero() {
        const size_t length = bytes.substr(at).find('\0');
        if (length == bytes.npos) {
            complete = false;
            at = bytes.size();
            return {};
        }
        const std::string_view part = text(length);
        ++at;
        return part;
    }
    void skip(size_t length) { text(length); }
    size_t left() const { return bytes.size() - at; }
    size_t position() const { return at; }
    bool ok() const { return complete; }

private:
    template <typename Number>
    Number number() {
        Number value = 0;
        if (sizeof value > left()) {
            complete = false;
            at = bytes.size();
            return 0;
        }
        memcpy(&value, bytes.data() + at, sizeof value);
        at += sizeof value;
        return value;
    }

    std::string_view bytes;
    size_t at = 0;
    bool complete = true;
};

// Builds a header of little-endian numbers.
class ByteWriter {
public:
    ByteWriter& u8(uint8_t value) { return number(value); }
    ByteWriter& u16(uint16_t value) { return number(value); }
    ByteWriter& u32(uint32_t value) { return number(value); }
    ByteWriter& u64(uint64_t value) { return number(value); }
    ByteWriter& text(std::string_view value) {
        bytes += value;
        return *this;
    }
    std::string bytes;

private:
    template <typename Number>
    ByteWriter& number(Number value) {
        bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
        return *this;
    }
};
