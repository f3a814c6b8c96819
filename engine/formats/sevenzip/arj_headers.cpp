#include "engine/formats/sevenzip/arj_headers.h"

#include <sys/stat.h>

#include <string>

#include "common/archives/bytes.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

namespace {

constexpr uint16_t headerMark = 0xEA60;
constexpr size_t longestHeader = 2600, checksumSize = 4;
enum Flag : uint8_t { GoesOn = 0x04, IsContinued = 0x08 };

struct Header {
    ArjHeaders::Item item;
    uint8_t flags = 0;
    uint32_t time = 0, packedSize = 0;
};

Header parse(ByteReader header) {
    enum Host : uint8_t { Unix = 2, Next = 8 };
    constexpr uint8_t folderType = 3, diskType = 4, chapterType = 5, specialType = 6;
    Header found;
    const size_t fixedSize = header.u8();
    header.skip(2);
    const uint8_t host = header.u8();
    found.flags = header.u8();
    header.skip(1);
    const uint8_t type = header.u8();
    header.skip(1);
    found.time = header.u32();
    found.packedSize = header.u32();
    header.skip(10);
    const uint16_t mode = header.u16();
    header.skip(2);
    if (found.flags & IsContinued && fixedSize > header.position()) found.item.begin = header.u32();
    found.item.goesOn = found.flags & GoesOn;
    found.item.isLabel = type == diskType || type == chapterType;
    if (host == Unix || host == Next) {
        found.item.mode = (mode & 07777) | (type == folderType ? S_IFDIR : type == specialType ? S_IFIFO : S_IFREG);
        found.item.writeTime = FromUnixTime(found.time);
    }
    return found;
}

// What stands for a link, which has no contents.
void readSpecial(ByteReader header, ArjHeaders::Item& item) {
    enum Kind : uint8_t { HardLink = 1, Link = 2 };
    constexpr unsigned kindAt = 5, longLength = 31;
    if (!S_ISFIFO(item.mode) || header.u8() != 'U' || header.u8() != 0) return;
    const uint8_t first = header.u8();
    const size_t length = (first & longLength) == longLength ? header.u16() : first & longLength;
    const std::string_view target = header.text(length);
    const unsigned kind = first >> kindAt;
    if (!header.ok() || (kind != HardLink && kind != Link)) return;
    item.target = target;
    item.isHardLink = kind == HardLink;
    item.mode = (item.mode & 07777) | (item.isHardLink ? S_IFREG : S_IFLNK);
}

}  // namespace

ArjHeaders ReadArjHeaders(InStream& stream) {
    ArjHeaders found;
    uint64_t at = 0;
    for (bool isArchiveItself = true;; isArchiveItself = false) {
        const std::string bytes = BytesAt(stream, at, 2 + 2 + longestHeader + checksumSize + 2);
        ByteReader reader(bytes);
        const uint16_t mark = reader.u16(), size = reader.u16();
        if (mark != headerMark || size == 0 || size > longestHeader) return found;
        Header header = parse(ByteReader(reader.text(size)));
        reader.skip(checksumSize);
        at += reader.position() + 2;
        for (uint16_t more = reader.u16(); reader.ok() && more != 0;) {
            const std::string next = BytesAt(stream, at, more + checksumSize + 2);
            ByteReader further(next);
            readSpecial(ByteReader(further.text(more)), header.item);
            further.skip(checksumSize);
            more = further.u16();
            if (!further.ok()) return found;
            at += next.size();
        }
        if (!reader.ok()) return found;
        if (isArchiveItself) {
            found.isFollowed = header.flags & GoesOn;
            found.made = header.time;
            continue;
        }
        found.items.push_back(header.item);
        at += header.packedSize;
    }
}

}  // namespace sz
