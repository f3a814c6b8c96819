/*
 * Builds RAR archives in memory as strings, in the layout before version 5 and in the one since. A
 * caller joins begin(), the items and end() in this order, once for each volume. In both layouts
 * block() puts length and CRC before a header, and an item's data follows outside of them. An item
 * in several volumes takes one call for each part, with that part as `data`, the full contents as
 * `whole`, and flags that tell on which side it is split.
 */
#pragma once

#include <string>

#include "common/archives/bytes.h"
#include "engine/codecs/inflate.h"

// For tests: RAR archives whose items are stored, part by part.

struct MadeRarItem {
    std::string name, data;
    uint32_t mode = 0100644;
    uint32_t flags = 0;  // of the header, in the version's own numbers
    std::string whole;   // of an item in several volumes
    std::string link;    // version 5 only
    uint64_t linkKind = 1;
    std::string blake2sp;      // version 5 only: the sum of the data, in place of its CRC
    bool isEncrypted = false;  // version 5 only; the older one has a flag for it
};

namespace rar4 {

constexpr uint32_t Encrypted = 0x04, Folder = 0xE0, GoesOn = 0x02, Continued = 0x01, Solid = 0x10;
constexpr uint32_t SolidArchive = 0x08;

inline std::string block(uint8_t type, uint32_t flags, const std::string& body) {
    ByteWriter header;
    // The size counts the whole header: 2 bytes of CRC, 1 of type, 2 of flags and 2 of size make
    // 7, so a body of 6 gives 13. The CRC leaves itself out and keeps its low 16 bits.
    header.u8(type).u16(static_cast<uint16_t>(flags)).u16(static_cast<uint16_t>(7 + body.size())).text(body);
    return ByteWriter().u16(static_cast<uint16_t>(Crc32(0, header.bytes))).text(header.bytes).bytes;
}
inline std::string begin(uint32_t flags = 0) {
    // The length is given because the signature ends with a zero byte, which would otherwise be
    // lost.
    return std::string("Rar!\x1A\x07\0", 7) + block(0x73, flags, std::string(6, 0));
}
inline std::string item(const MadeRarItem& item) {
    constexpr uint8_t fromUnix = 3, version = 20, stored = 0x30;
    ByteWriter body;
    body.u32(static_cast<uint32_t>(item.data.size()));
    body.u32(static_cast<uint32_t>((item.whole.empty() ? item.data : item.whole).size()));
    const bool isLast = !(item.flags & GoesOn);
    // With "abcdef" split into "abc" and "def", both parts state size 6 and packed size 3. The
    // first has the CRC of "abc", the last that of "abcdef".
    body.u8(fromUnix).u32(Crc32(0, isLast && !item.whole.empty() ? item.whole : item.data)).u32(0x5C216000);
    body.u8(version).u8(stored).u16(static_cast<uint16_t>(item.name.size())).u32(item.mode).text(item.name);
    return block(0x74, 0x8000 | item.flags, body.bytes) + item.data;
}
inline std::string end(uint32_t flags = 0) {
    return block(0x7B, 0x4000 | flags, "");
}

}  // namespace rar4

namespace rar5 {

constexpr uint32_t GoesOn = 0x10, Continued = 0x08;

inline std::string number(uint64_t value) {
    std::string bytes;
    // 300 becomes AC 02: its low seven bits with the high bit set, then the 2 that is left. Zero
    // skips the loop and still gives one byte.
    for (; value > 127; value >>= 7) bytes += static_cast<char>(value | 128);
    return bytes + static_cast<char>(value);
}
inline std::string block(const std::string& fields) {
    // The length leaves itself out, but the CRC covers it.
    const std::string header = number(fields.size()) + fields;
    return ByteWriter().u32(Crc32(0, header)).text(header).bytes;
}
inline std::string begin(const std::string& facts = std::string(1, 0)) {
    return std::string("Rar!\x1A\x07\x01\0", 8) + block(number(1) + number(0) + facts);
}
inline std::string item(const MadeRarItem& item) {
    constexpr uint64_t hasExtra = 1, hasData = 2, isFolder = 1, hasTime = 2, hasCrc = 4, fromUnix = 1,
                       encryptionRecord = 1, sumRecord = 2, linkRecord = 5;
    const std::string& whole = item.whole.empty() ? item.data : item.whole;
    std::string extra;
    if (!item.link.empty()) {
        extra = number(linkRecord) + number(item.linkKind) + number(0) + number(item.link.size()) + item.link;
        // A record's size counts its type and body, not itself.
        extra = number(extra.size()) + extra;
    }
    if (!item.blake2sp.empty()) {
        extra = number(sumRecord) + number(0) + item.blake2sp;
        extra = number(extra.size()) + extra;
    }
    if (item.isEncrypted) {
        const std::string saltAndStart(32, 's');
        const std::string record = number(encryptionRecord) + number(0) + number(0) + number(15) + saltAndStart;
        extra += number(record.size()) + record;
    }
    const bool folder = (item.mode & 0170000) == 0040000, isLast = !(item.flags & GoesOn);
    // Decides both the flag and the field further down, which have to agree, or a reader would
    // take the CRC for the next field.
    const bool withCrc = !folder && item.blake2sp.empty();
    std::string fields = number(2) + number(item.flags | hasData | (extra.empty() ? 0 : hasExtra));
    // Its size stands before that of the data, and only when the flag announces it; the records
    // themselves end the header.
    if (!extra.empty()) fields += number(extra.size());
    fields += number(item.data.size()) +
              number((folder    ? isFolder
                      : withCrc ? hasCrc
                                : 0) |
                     hasTime) +
              number(whole.size());
    fields += number(item.mode) + ByteWriter().u32(1'700'000'000).bytes;
    if (withCrc) fields += ByteWriter().u32(Crc32(0, isLast ? whole : item.data)).bytes;
    fields += number(0) + number(fromUnix) + number(item.name.size()) + item.name + extra;
    return block(fields) + item.data;
}
inline std::string comment(const std::string& text) {
    constexpr uint64_t service = 3, hasData = 2, fromUnix = 1;
    const std::string name = "CMT";
    // The text is stored like the data of a file, so its length stands twice, as packed and as
    // full size.
    return block(number(service) + number(hasData) + number(text.size()) + number(0) + number(text.size()) + number(0) +
                 number(0) + number(fromUnix) + number(name.size()) + name) +
           text;
}
inline std::string end(uint64_t flags = 0) {
    return block(number(5) + number(0) + number(flags));
}

}  // namespace rar5
