#pragma once

// A tar archive is a row of blocks of 512 bytes: for each entry a header and its contents, filled up to a whole block.
// Two blocks of zeros end it. A header is
//
//     0  100  name
//   100    8  mode
//   108   16  user and group, which nobody asks
//   124   12  size
//   136   12  time of writing, in seconds since 1970
//   148    8  checksum: the sum of all bytes of the header, these taken as blanks
//   156    1  type: 0 or '0' a file, '1' a hard link, '2' a symbolic one, '5' a folder
//   157  100  where a link leads
//   257    8  "ustar", 0 and "00" (POSIX), "ustar", two blanks and 0 (GNU), or nothing (the oldest)
//   345  155  POSIX: what stands in front of the name, without the "/" between them
//   357   12  GNU: time of change, where archives of this program have that of creation
//   386       GNU: map of a sparse file, 483 its size
//
// Numbers are octal digits. One that is too long for its field is binary there, the highest byte first, and has the
// first bit set. Texts end with a zero, or fill their field.
//
// What does not fit stands in front of the entry, as the contents of a header of its own: a long name (type 'L', once
// 'N') or target ('K') in GNU's form, or records of pax ('x', on Solaris 'X'; 'g' for all entries that follow).
//
// A name may come several times, because tar -r and -u add newer states of files at the end. What follows an end, as in
// archives that were joined with cat, is read, too, and counts as damage.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/files/times.h"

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
