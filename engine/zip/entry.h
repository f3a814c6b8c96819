#pragma once

// What a ZIP archive says of an entry: a local header in front of its data, and a central one in the directory. All
// numbers are little-endian.
//
//   local  central  bytes
//       0        0      4  "PK\3\4", "PK\1\2"
//                4      2  version of the maker, then its system: 3, 16 and 19 are kinds of Unix
//       4        6      2  version that a reader must know
//       6        8      2  flags: 1 encrypted, 8 CRC and sizes follow the data, 0x40 strong encryption, 0x800 UTF-8
//       8       10      2  method; AES puts 99 here and the true one into its extra field
//      10       12      4  DOS time, in the maker's zone
//      14       16     12  CRC-32, packed size, size
//      26       28      4  lengths of the name and of the extra fields
//               32      4  length of the comment; number of the volume with the local header
//               36      2  internal attributes, which are kept and never asked
//               38      4  external ones: the Unix mode in the upper half, DOS attributes in the lowest byte
//               42      4  place of the local header
//      30       46         name, extra fields, comment
//
// An extra field is its number and its length, in 2 bytes each, and its data. The one of ZIP64 holds only those numbers
// that are all ones above, in the order size, packed size, place, volume; in a local header both sizes.
//
// Where the two headers disagree the central one counts. Programs on .NET before 4.6.1 separate folders by backslashes,
// and some others mark a folder only by its attribute.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/entry.h"
#include "engine/frontend/name_code_page.h"

constexpr uint32_t ZipLocalMark = 0x04034B50, ZipCentralMark = 0x02014B50, ZipEndMark = 0x06054B50;
constexpr uint32_t Zip64EndMark = 0x06064B50, Zip64LocatorMark = 0x07064B50, ZipDescriptorMark = 0x08074B50;
constexpr size_t ZipLocalSize = 30, ZipCentralSize = 46, ZipEndSize = 22;

constexpr uint16_t ZipFlagEncrypted = 0x0001, ZipFlagDescriptor = 0x0008, ZipFlagStrong = 0x0040, ZipFlagUtf8 = 0x0800;

constexpr uint16_t ZipMethodStored = 0;
constexpr uint16_t ZipMethodDeflate = 8, ZipMethodBzip2 = 12, ZipMethodLzma = 14, ZipMethodZstd = 93, ZipMethodXz = 95;
constexpr uint16_t ZipMethodShrink = 1, ZipMethodReduce1 = 2, ZipMethodReduce4 = 5, ZipMethodImplode = 6;
constexpr uint16_t ZipMethodDeflate64 = 9, ZipMethodPpmd = 98;
constexpr uint16_t ZipMethodAes = 99;  // in headers only: the entry's own method stands in its extra field

// The numbers of extra fields.
namespace ZipField {
constexpr uint16_t Zip64 = 0x0001, WindowsTimes = 0x000A, StrongEncryption = 0x0017, UnixTime = 0x5455;
constexpr uint16_t OldUnix = 0x5855, UnixOwner = 0x7875;  // of Info-ZIP
constexpr uint16_t UnicodeName = 0x7075, Aes = 0x9901, GrowthHint = 0xA220;
constexpr uint16_t Padding = 0, Alignment = 0xD935;  // of Android programs
}  // namespace ZipField

constexpr uint16_t Zip64Version = 45;                 // what a reader must know for long numbers
constexpr uint64_t ZipNumberEnd = uint64_t{1} << 32;  // of 4 bytes. macOS writes only the lower half of longer ones
constexpr uint16_t ZipStrongAes128 = 0x660E, ZipStrongAes192 = 0x660F, ZipStrongAes256 = 0x6610;
// Of the external attributes.
constexpr uint32_t ZipFolderBit = 0x10;
constexpr uint32_t ZipDosBits = AttributeReadOnly | AttributeHidden | AttributeSystem | AttributeArchive;

// One entry as the central directory has it; the texts lie in the directory's memory.
struct ZipEntry {
    std::string_view rawName, extra;
    std::string_view unicodeName;  // from its own field, when that belongs to this name
    uint64_t size = 0, packedSize = 0, headerAt = 0;
    uint64_t dataAt = 0;  // set only by a repair, for data whose local header is lost
    uint32_t crc = 0, dosTime = 0, external = 0, disk = 0;
    uint16_t madeBy = 0, neededBy = 0, flags = 0, method = 0;
    uint16_t algorithm = 0;              // AES strength 1 to 3, or the number of a strong encryption; 0: none recorded
    uint16_t aesVersion = 0;             // 2: the CRC is not stored
    const NameCoding* coding = nullptr;  // of unmarked names; null: the usual one
    FileTime written = NoTime, created = NoTime;
    uint8_t timeKind = TimeDos;

    uint8_t host() const { return static_cast<uint8_t>(madeBy >> 8); }
    bool encrypted() const { return flags & ZipFlagEncrypted; }
    bool hasAes() const { return algorithm >= 1 && algorithm <= 3; }
    bool hasStrongAes() const { return encrypted() && algorithm >= ZipStrongAes128 && algorithm <= ZipStrongAes256; }
    bool hasStrongEncryption() const { return encrypted() && !hasAes() && (algorithm || flags & ZipFlagStrong); }
    uint32_t mode() const;  // Unix mode with type bits; 0 when none is stored
    bool isFolder() const;
    bool isLink() const;
    bool hasUnmarkedName() const;  // beyond ASCII, and nothing says how its bytes stand for text
};

// The data of the first extra field with this number.
std::optional<std::string_view> FindZipField(std::string_view extra, uint16_t id);

// Takes the header at the start of `bytes` and moves behind it. False: no header there, or it is cut.
bool ParseCentralHeader(std::string_view& bytes, ZipEntry& entry);

// Times of entries. A million conversions of local times cost seconds, so each hour is worked out once.
class ZipTimes {
public:
    FileTime written(const ZipEntry& entry, uint8_t& kind);

private:
    FileTime fromDos(uint32_t value);
    struct Hour {
        uint32_t key = 0;
        FileTime start = NoTime;
    };
    std::array<Hour, 4096> m_hours;
};

// Names of entries as UTF-8. The settings are read once for each archive.
class ZipNames {
public:
    ZipNames();
    // Parts joined by "/", none of them empty or ".", folders with a "/" at the end. Valid until the next call.
    std::string_view path(const ZipEntry& entry);
    // Nothing for a file. Windows marks other things than links in the same way; they hold what can be no path.
    std::optional<std::string> linkTarget(const ZipEntry& entry, std::string_view contents) const;
    bool isLeftOut(std::string_view path) const;        // what macOS adds for itself
    bool keepsDecomposed(std::string_view path) const;  // accents and voice marks are characters of their own

private:
    std::string text(const ZipEntry& entry, std::string_view bytes) const;

    NameCoding m_usual;
    bool m_compose, m_skipMac;
    std::string m_room;
};

// "Deflate:Maximum", "AES:256+Stored" ...
std::string ZipMethodText(const ZipEntry& entry);
// The number that archiver libraries give the system an entry was made on; 255 when unknown.
uint8_t ZipSystemNumber(uint8_t host);
