/*
 * Walks the row of ARJ headers by itself, beside the 7-Zip engine, and covers damaged stretches so
 * that the engine can walk on. Both entry points rest on readHeader, which checks mark, size and
 * checksum and moves the caller's position to the next header on success alone; after a failure
 * the position still names the damaged place. ReadArjHeaders gathers what parse and readSpecial
 * find until that happens. PastDamagedHeaders searches on from there with nextHeader and lays a
 * made-up disk label over the gap.
 */
#include "engine/formats/sevenzip/arj_headers.h"

#include <sys/stat.h>

#include <optional>
#include <string>

#include "common/archives/bytes.h"
#include "engine/codecs/inflate.h"
#include "engine/formats/sevenzip/other_blocks.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

namespace {

constexpr std::string_view headerMark = "\x60\xEA";
constexpr size_t longestHeader = 2600, checksumSize = 4;
enum Flag : uint8_t { GoesOn = 0x04, IsContinued = 0x08 };
enum Type : uint8_t { ArchiveItself = 2, Folder, Disk, Chapter, Special };

struct Header {
    ArjHeaders::Item item;
    uint8_t flags = 0, type = 0;
    uint32_t time = 0, packedSize = 0;  // of the data behind it
};

// Takes the header from its fixed size on, so that offsets here are 4 less than those counted from
// the mark.
Header parse(ByteReader header) {
    enum Host : uint8_t { Unix = 2, Next = 8 };
    Header found;
    const size_t fixedSize = header.u8();
    header.skip(2);
    const uint8_t host = header.u8();
    found.flags = header.u8();
    header.skip(1);
    found.type = header.u8();
    header.skip(1);
    found.time = header.u32();
    found.packedSize = header.u32();
    if (found.type == ArchiveItself) found.packedSize = 0;  // another time stands there
    header.skip(10);
    const uint16_t mode = header.u16();
    header.skip(2);
    // The position is 30 by now, so a fixed part of just 30 bytes has no such field, and `begin`
    // stays 0.
    if (found.flags & IsContinued && fixedSize > header.position()) found.item.begin = header.u32();
    found.item.goesOn = found.flags & GoesOn;
    found.item.isLabel = found.type == Disk || found.type == Chapter;
    if (host == Unix || host == Next) {
        // The type bits keep the mode from being 0, which means "not from Unix" to callers. A
        // special item counts as a pipe until readSpecial finds a link.
        found.item.mode = (mode & 07777) | (found.type == Folder ? S_IFDIR : found.type == Special ? S_IFIFO : S_IFREG);
        found.item.writeTime = FromUnixTime(found.time);
    }
    return found;
}

// What stands for a link, which has no contents.
void readSpecial(ByteReader header, ArjHeaders::Item& item) {
    enum Kind : uint8_t { HardLink = 1, Link = 2 };
    constexpr unsigned kindAt = 5, longLength = 31;
    if (!S_ISFIFO(item.mode) || header.u8() != 'U' || header.u8() != 0) return;
    // 0x45 is a symbolic link (2) with 5 bytes of target; 0x3F is a hard link whose length stands
    // in the next 2 bytes.
    const uint8_t first = header.u8();
    const size_t length = (first & longLength) == longLength ? header.u16() : first & longLength;
    const std::string_view target = header.text(length);
    const unsigned kind = first >> kindAt;
    if (!header.ok() || (kind != HardLink && kind != Link)) return;
    item.target = target;
    item.isHardLink = kind == HardLink;
    item.mode = (item.mode & 07777) | (item.isHardLink ? S_IFREG : S_IFLNK);
}

// Nothing at the end mark or at a damaged header. Otherwise `at` moves to the next one.
std::optional<Header> readHeader(InStream& stream, uint64_t& at) {
    const std::string bytes = BytesAt(stream, at, 2 + 2 + longestHeader + checksumSize + 2);
    ByteReader reader(bytes);
    const bool hasMark = reader.text(headerMark.size()) == headerMark;
    const uint16_t size = reader.u16();
    if (!hasMark || size == 0 || size > longestHeader) return std::nullopt;
    const std::string_view own = reader.text(size);
    if (reader.u32() != Crc32(0, own)) return std::nullopt;
    Header header = parse(ByteReader(own));
    // With 32 bytes of header this is 2 + 2 + 32 + 4, and 2 more for the size of the first further
    // header: 42 behind `at`.
    uint64_t end = at + reader.position() + 2;
    for (uint16_t more = reader.u16(); reader.ok() && more != 0;) {
        // Each round reads one further header with its checksum and the size of the next, so a
        // size of 0 leaves `end` at the file's data.
        const std::string next = BytesAt(stream, end, more + checksumSize + 2);
        ByteReader further(next);
        readSpecial(ByteReader(further.text(more)), header.item);
        further.skip(checksumSize);
        more = further.u16();
        if (!further.ok()) return std::nullopt;
        end += next.size();
    }
    if (!reader.ok()) return std::nullopt;
    at = end + header.packedSize;
    return header;
}

// The next sound one of a file up to `last`; 0: there is none.
uint64_t nextHeader(InStream& stream, uint64_t from, uint64_t last) {
    constexpr size_t pieceSize = 64 * 1024;
    while (from < last) {
        const std::string piece = BytesAt(stream, from, pieceSize);
        if (piece.size() < headerMark.size()) return 0;
        uint64_t next = from + piece.size() - 1;  // the mark may go on in the next piece
        for (size_t mark = piece.find(headerMark); mark != piece.npos; mark = piece.find(headerMark, mark + 1)) {
            const uint64_t place = from + mark;
            uint64_t behind = place;
            const std::optional<Header> header = readHeader(stream, behind);
            if (!header) continue;
            if (header->type != ArchiveItself) return place;
            while (readHeader(stream, behind)) {  // an archive that is stored in a lost file
            }
            // Its files would pass for those of the outer archive, so the search resumes behind
            // them.
            next = behind;
            break;
        }
        from = next;
    }
    return 0;
}

// A header with an empty name and comment; none is shorter.
constexpr size_t fixedSize = 30, shortestSize = fixedSize + 2;
constexpr size_t labelSize = 2 + 2 + shortestSize + checksumSize + 2;

// Nobody sees it. The next header stands `length` behind its beginning.
std::string diskLabel(uint64_t length) {
    // With a length of 100 the label claims 58 packed bytes behind its own 42, and a reader that
    // skips them lands on the next header. The length must be at least 42.
    ByteWriter header, whole;
    header.u8(fixedSize).text(std::string(5, '\0')).u8(Disk).text(std::string(5, '\0'));
    header.u32(static_cast<uint32_t>(length - labelSize));
    header.bytes.resize(shortestSize);
    whole.text(headerMark).u16(shortestSize).text(header.bytes).u32(Crc32(0, header.bytes)).u16(0);
    return whole.bytes;
}

}  // namespace

ArjHeaders ReadArjHeaders(InStream& stream) {
    ArjHeaders found;
    uint64_t at = 0;
    const std::optional<Header> archive = readHeader(stream, at);
    if (!archive) return found;
    found.isFollowed = archive->flags & GoesOn;
    found.made = archive->time;
    while (const std::optional<Header> header = readHeader(stream, at)) found.items.push_back(header->item);
    return found;
}

Ref<InStream> PastDamagedHeaders(const Ref<InStream>& archive) {
    constexpr uint64_t mostLost = 16 << 20;  // a forged archive would keep us busy
    constexpr size_t mostBytes = 1000 * labelSize;
    const std::string endMark = std::string(headerMark) + std::string(2, '\0');
    OtherBlocks bytes;
    uint64_t at = 0;
    if (!readHeader(*archive.get(), at)) return archive;
    // Ends at the end mark, when no sound header is within reach, or after 1000 labels.
    for (uint64_t lost = 0; bytes.size() < mostBytes;) {
        while (readHeader(*archive.get(), at)) {
        }
        if (BytesAt(*archive.get(), at, endMark.size()) == endMark) break;
        // The search starts where a label would end, so that the label can't cover the header
        // found.
        const uint64_t next = nextHeader(*archive.get(), at + labelSize, at + mostLost - lost);
        if (next == 0) break;
        // Must come before the loop below, which moves `at` over the label.
        lost += next - at;
        for (const char byte : diskLabel(next - at)) bytes[at++].bytes = byte;
        at = next;
    }
    return WithOtherBlocks(archive, 1, std::move(bytes));
}

}  // namespace sz
