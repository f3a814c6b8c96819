/*
 * Converts between the fields of tar headers or pax records and plain values. The functions keep
 * no state, and the readers answer malformed input with nothing or false. Whoever writes a header
 * has to fill in the checksum last, because a change to any other field makes it wrong.
 */
#include "engine/formats/tar/tar_header.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

namespace {

constexpr size_t checksumAt = 148, checksumWidth = 8;
constexpr int64_t second = 1'000'000'000;

}  // namespace

uint32_t TarHeaderChecksum(std::string_view header) {
    // Starts at 8 * 32 = 256 for the eight blanks and skips bytes 148 to 155, so the sum is the
    // same before and after the field is written.
    uint32_t sum = checksumWidth * ' ';
    for (size_t i = 0; i < header.size(); ++i) {
        if (i < checksumAt || i >= checksumAt + checksumWidth) sum += static_cast<uint8_t>(header[i]);
    }
    return sum;
}

bool TarChecksumIsRight(std::string_view header) {
    const std::optional<int64_t> stored = TarNumber(header.substr(checksumAt, checksumWidth));
    if (!stored) return false;
    if (*stored == TarHeaderChecksum(header)) return true;
    // A byte E9 in a name adds 233 above, but -23 here.
    int64_t sum = checksumWidth * ' ';  // some old programs counted with signs
    for (size_t i = 0; i < header.size(); ++i) {
        if (i < checksumAt || i >= checksumAt + checksumWidth) sum += static_cast<int8_t>(header[i]);
    }
    return *stored == sum;
}

bool TarIsPosixMagic(std::string_view header) {
    // Tells GNU's blank from the zero of POSIX and nothing more: a header without any magic gives
    // true as well.
    return header[262] != ' ';
}

// The field must not be empty. One that holds only blanks or zeros gives 0, not nothing.
std::optional<int64_t> TarNumber(std::string_view field) {
    const auto first = static_cast<uint8_t>(field[0]);
    if (first & 0x80) {
        const bool negative = first & 0x40;
        int64_t value = negative ? -1 : 0;
        for (size_t i = 0; i < field.size(); ++i) {
            uint8_t byte = static_cast<uint8_t>(field[i]);
            // The marker bit and the sign bit are taken off a positive number. A negative one
            // keeps them as part of its sign: starting from -1, bytes that are all FF give -1
            // again.
            if (i == 0) byte = static_cast<uint8_t>(negative ? byte : byte & 0x3F);
            // Tested before the shift, since eight more bits would no longer fit afterwards.
            if (value > INT64_MAX >> 8 || value < INT64_MIN >> 8) return std::nullopt;
            value = static_cast<int64_t>(static_cast<uint64_t>(value) << 8 | byte);
        }
        return value;
    }
    while (!field.empty() && field[0] == ' ') field.remove_prefix(1);
    uint64_t value = 0;
    for (const char digit : field) {
        if (digit == 0 || digit == ' ') break;
        if (digit < '0' || digit > '7') return std::nullopt;
        value = value * 8 + static_cast<uint64_t>(digit - '0');  // twelve digits at the most
    }
    return static_cast<int64_t>(value);
}

void WriteTarNumber(std::string& header, size_t at, size_t width, int64_t value) {
    // Octal leaves the last byte of the field as it was, so a width of 8 holds seven digits, up to
    // 2097151, and a width of 12 stays below 2^33.
    const int64_t most = int64_t{1} << (3 * (width - 1));
    if (value >= 0 && value < most) {
        char digits[24];
        snprintf(digits, sizeof digits, "%0*llo", static_cast<int>(width - 1), static_cast<unsigned long long>(value));
        header.replace(at, width - 1, digits);
        return;
    }
    for (size_t i = 0; i < width; ++i) {
        const size_t place = width - 1 - i;
        // Shifting by 64 bits or more is undefined, so places from 8 up get the sign. In a width
        // of 12, 2^33 becomes 80, six zeros, 02 and four zeros.
        header[at + i] = static_cast<char>(place >= 8 ? (value < 0 ? 0xFF : 0) : value >> (8 * place));
    }
    header[at] = static_cast<char>(value < 0 ? 0xFF : 0x80);
}

std::string_view TarText(std::string_view field) {
    // Without a zero, find() gives npos and the whole field is taken. The result points into the
    // header and must not outlive it.
    return field.substr(0, field.find('\0'));
}

std::optional<FileTime> PaxTime(std::string_view text) {
    const char* const end = text.data() + text.size();
    int64_t seconds = 0;
    const auto [point, trouble] = std::from_chars(text.data(), end, seconds);
    if (trouble != std::errc()) return std::nullopt;
    int64_t part = 0;
    if (point != end && *point == '.') {
        int64_t unit = second / 10;
        // For ".25" this adds 2 * 100000000 and 5 * 10000000. From the tenth digit on, unit is 0
        // and nothing is added.
        for (const char* digit = point + 1; digit != end && *digit >= '0' && *digit <= '9'; ++digit, unit /= 10) {
            part += unit * (*digit - '0');
        }
    }
    // Looks at the text, because "-0.5" gives 0 seconds without a sign. It becomes -1 second and
    // 500000000 nanoseconds forward.
    if (text.starts_with('-')) {  // the digits after the point go on in the same direction
        return part ? FromUnixTime(seconds - 1, second - part) : FromUnixTime(seconds);
    }
    return FromUnixTime(seconds, part);
}

std::string PaxTimeText(FileTime time) {
    const bool negative = time < 0;
    // Negated without a sign, so that the lowest value does not overflow.
    const uint64_t size = negative ? 0 - static_cast<uint64_t>(time) : static_cast<uint64_t>(time);
    std::string text = (negative ? "-" : "") + std::to_string(size / second);
    if (size % second) {
        char part[12];
        snprintf(part, sizeof part, ".%09u", static_cast<unsigned>(size % second));
        text += part;
        text.resize(text.find_last_not_of('0') + 1);
    }
    return text;
}

std::string PaxRecord(std::string_view key, std::string_view value) {
    // The 3 are the blank, "=" and the line break. The length counts its own digits, so it is
    // tried until it agrees: with a rest of 98 it goes from 99 to 100 to 101.
    const size_t rest = key.size() + value.size() + 3;
    size_t length = rest + 1;
    while (length != rest + std::to_string(length).size()) length = rest + std::to_string(length).size();
    return std::to_string(length).append(" ").append(key).append("=").append(value).append("\n");
}

bool NextPaxRecord(std::string_view& records, std::string_view& key, std::string_view& value) {
    size_t length = 0;
    const char* const start = records.data();
    const auto [blank, trouble] = std::from_chars(start, start + records.size(), length);
    const auto digits = static_cast<size_t>(blank - start);
    // The lengths are tested first, so that the blank and the last byte are looked at only inside
    // the records. On false the records stay untouched; if some are left then, they are damaged.
    if (trouble != std::errc() || length > records.size() || length < digits + 3 || *blank != ' ' ||
        records[length - 1] != '\n') {
        return false;
    }
    const std::string_view record = records.substr(digits + 1, length - digits - 2);
    // The first "=" parts key and value, so a value may hold more of them, but a key none.
    const size_t equals = record.find('=');
    if (equals == record.npos) return false;
    key = record.substr(0, equals);
    value = record.substr(equals + 1);
    records.remove_prefix(length);
    return true;
}
