#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/files/times.h"

// The 512-byte headers of tar archives and the records of their extended headers.

constexpr size_t TarBlockSize = 512;
constexpr char TarVolumeGoesOn = 'M';              // the type of what is the rest of a file in the volume before
constexpr int64_t TarLongSize = int64_t{1} << 33;  // from here on sizes are not written in octal digits

inline int64_t TarPadded(int64_t size) {
    return (size + static_cast<int64_t>(TarBlockSize) - 1) & ~static_cast<int64_t>(TarBlockSize - 1);
}

// The sum of all bytes, with the checksum's own ones counted as blanks.
uint32_t TarHeaderChecksum(std::string_view header);
bool TarChecksumIsRight(std::string_view header);
bool TarIsPosixMagic(std::string_view header);

// A number in octal digits or, when its first bit is set, in binary. Nothing when it is neither or too large.
std::optional<int64_t> TarNumber(std::string_view field);
void WriteTarNumber(std::string& header, size_t at, size_t width, int64_t value);

// Bytes up to the first zero.
std::string_view TarText(std::string_view field);

std::optional<FileTime> PaxTime(std::string_view text);  // "1700000000.25"
std::string PaxTimeText(FileTime time);

// "19 size=8589934592\n": the number counts the whole record, itself included.
std::string PaxRecord(std::string_view key, std::string_view value);
// Takes the next record off; false when there is none or it is damaged.
bool NextPaxRecord(std::string_view& records, std::string_view& key, std::string_view& value);
