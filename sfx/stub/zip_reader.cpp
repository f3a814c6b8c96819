// ZIP: stored, Deflate and Deflate64, with either encryption. Its records are drawn in engine/zip/entry.h and
// directory.h.

#include <algorithm>
#include <optional>

#include "common/archives/bytes.h"
#include "engine/codecs/deflate64.h"
#include "sfx/stub/archive.h"
#include "sfx/stub/crc32.h"
#include "sfx/stub/text.h"
#include "sfx/stub/zip_decryption.h"

namespace {

constexpr std::string_view localMark = "PK\3\4", centralMark = "PK\1\2", endMark = "PK\5\6", end64Mark = "PK\6\6";
constexpr size_t localSize = 30, endSize = 22, end64Size = 56, locatorSize = 20;
constexpr uint16_t stored = 0, deflate = 8, deflate64 = 9, aes = 99;
constexpr uint16_t encryptedFlag = 0x01, descriptorFlag = 0x08, strongFlag = 0x40;
constexpr uint64_t pieceSize = 256 * 1024;
constexpr uint8_t madeOnUnix = 3, madeOnMac = 19;

struct Member {
    std::string storedName;
    uint64_t headerAt = 0, packedSize = 0;
    uint32_t crc = 0, dosTime = 0;
    uint16_t method = 0, flags = 0;
    uint8_t aesStrength = 0;
    bool hasCrc = true;
};

struct Directory {
    uint64_t at = 0, size = 0, entries = 0;
    uint64_t statedAt = 0;  // counted from the beginning of the file or of the archive
};

// A comment may follow the end record, and so may the filling before a signature.
std::optional<Directory> findDirectory(const Stretch& bytes) {
    constexpr uint64_t reach = endSize + UINT16_MAX + 8;
    const uint64_t tailAt = bytes.size() - std::min(bytes.size(), reach);
    const std::string tail = bytes.read(tailAt, reach);
    for (size_t at = tail.size(); at > 0 && (at = tail.rfind(endMark, at - 1)) != tail.npos;) {
        ByteReader record(std::string_view(tail).substr(at));
        record.skip(10);
        Directory found{.entries = record.u16()};
        found.size = record.u32();
        found.statedAt = record.u32();
        record.skip(record.u16());
        uint64_t end = tailAt + at;
        constexpr size_t longRecords = end64Size + locatorSize;
        if (const std::string longer = end < longRecords ? "" : bytes.read(end - longRecords, end64Size);
            longer.starts_with(end64Mark)) {
            ByteReader numbers(longer);
            numbers.skip(32);
            found.entries = numbers.u64();
            found.size = numbers.u64();
            found.statedAt = numbers.u64();
            end -= longRecords;
        }
        found.at = end - found.size;
        if (record.ok() && found.size <= end && (end == 0 || bytes.read(found.at, 4) == centralMark)) return found;
    }
    return std::nullopt;
}

void readField(uint16_t id, ByteReader field, Member& member, StubEntry& entry) {
    constexpr uint16_t longNumbers = 0x0001, windowsTimes = 0x000A, unixTimes = 0x5455, unicodeName = 0x7075,
                       aesField = 0x9901;
    if (id == longNumbers) {
        for (uint64_t* number : {&entry.size, &member.packedSize, &member.headerAt}) {
            if (*number == UINT32_MAX) *number = field.u64();
        }
    } else if (id == windowsTimes) {
        field.skip(8);
        if (const uint64_t written = field.u64()) entry.facts.written = SecondsOfWindowsTime(written);
    } else if (id == unixTimes) {
        if (!(field.u8() & 1) || field.left() < 4) return;
        const uint32_t seconds = field.u32();
        const bool isBefore1970 = seconds > INT32_MAX && member.dosTime >> 25 < 2038 - 1980;
        entry.facts.written = isBefore1970 ? int64_t{static_cast<int32_t>(seconds)} : int64_t{seconds};
    } else if (id == unicodeName) {
        if (field.u8() == 1 && field.u32() == Crc32(0, member.storedName)) entry.path = field.text(field.left());
    } else if (id == aesField && member.method == aes) {
        member.hasCrc = field.u16() == 1;
        field.skip(2);
        member.aesStrength = field.u8();
        member.method = field.u16();
    }
}

bool readCentral(ByteReader& reader, Member& member, StubEntry& entry) {
    if (reader.text(4) != centralMark) return false;
    const unsigned system = reader.u16() >> 8;
    reader.skip(2);
    member.flags = reader.u16();
    member.method = reader.u16();
    member.dosTime = reader.u32();
    member.crc = reader.u32();
    member.packedSize = reader.u32();
    entry.size = reader.u32();
    const size_t nameLength = reader.u16(), extraLength = reader.u16(), commentLength = reader.u16();
    reader.skip(4);
    const uint32_t external = reader.u32();
    member.headerAt = reader.u32();
    member.storedName = reader.text(nameLength);
    entry.path = FromStoredName(member.storedName);
    for (ByteReader extra(reader.text(extraLength)); extra.left() >= 4;) {
        const uint16_t id = extra.u16();
        readField(id, ByteReader(extra.text(extra.u16())), member, entry);
    }
    reader.skip(commentLength);

    const bool isUnix = system == madeOnUnix || system == madeOnMac;
    if (!isUnix && entry.path.find('/') == entry.path.npos) std::ranges::replace(entry.path, '\\', '/');
    if (entry.facts.written == NoSeconds) entry.facts.written = SecondsOfDosTime(member.dosTime);
    entry.facts.mode = isUnix ? external >> 16 : 0;
    entry.facts.attributes = external & 0xFF;
    const uint32_t type = entry.facts.mode & ModeType;
    const bool isFolder =
        entry.path.ends_with('/') || (entry.size == 0 && (type == ModeFolder || external & DosFolder));
    entry.kind = isFolder ? StubEntry::Folder : type == ModeLink ? StubEntry::Link : StubEntry::File;
    entry.encrypted = !isFolder && member.flags & encryptedFlag;
    return reader.ok();
}

class ZipArchive : public StubArchive {
public:
    explicit ZipArchive(const Stretch& bytes) : m_bytes(bytes) {}

    bool readDirectory() {
        const std::optional<Directory> directory = findDirectory(m_bytes);
        if (!directory) return false;
        const std::string records = m_bytes.read(directory->at, directory->size);
        uint64_t first = directory->at;
        for (ByteReader reader(records); reader.left() > 0;) {
            Member& member = m_members.emplace_back();
            if (!readCentral(reader, member, entries.emplace_back())) return false;
            member.headerAt += directory->at - directory->statedAt;
            first = std::min(first, member.headerAt);
        }
        // A directory that leaves the beginning out belongs to an archive that lies in ours, and ours is cut.
        return first == 0 && m_members.size() % 65536 == directory->entries % 65536;
    }

    Unpacked unpack(size_t index, std::string_view password, const StubSink& sink) override {
        const Member& member = m_members[index];
        const std::optional<Stretch> data = dataOf(member);
        if (!data) return Unpacked::Damaged;
        if (member.flags & strongFlag) return Unpacked::Unsupported;
        if (!entries[index].encrypted) {
            StretchSource packed(*data);
            return decode(index, packed, sink);
        }
        Unpacked state = Unpacked::Good;
        const auto check = static_cast<uint8_t>(member.flags & descriptorFlag ? member.dosTime >> 8 : member.crc >> 24);
        const auto packed = member.aesStrength ? OpenZipAes(*data, password, member.aesStrength, state)
                                               : OpenZipCrypto(*data, password, check, state);
        if (packed) state = decode(index, *packed, sink);
        return state == Unpacked::Good && !packed->isAuthentic() ? Unpacked::Damaged : state;
    }

private:
    // No checksum covers a name, but each is stored twice.
    std::optional<Stretch> dataOf(const Member& member) const {
        const std::string header = m_bytes.read(member.headerAt, localSize + member.storedName.size());
        ByteReader reader(header);
        if (reader.text(4) != localMark) return std::nullopt;
        reader.skip(localSize - 8);
        const size_t nameLength = reader.u16(), extraLength = reader.u16();
        const std::string_view name = reader.text(nameLength);
        const auto isSame = [](char a, char b) { return a == b || (a == '\\' && b == '/') || (a == '/' && b == '\\'); };
        if (nameLength == member.storedName.size() && !std::ranges::equal(name, member.storedName, isSame))
            return std::nullopt;
        const Stretch data = m_bytes.part(member.headerAt + localSize + nameLength + extraLength, member.packedSize);
        return data.size() == member.packedSize ? std::optional(data) : std::nullopt;
    }

    Unpacked decode(size_t index, ByteSource& packed, const StubSink& sink) {
        const Member& member = m_members[index];
        std::unique_ptr<ByteSource> inflated;
        uint64_t left = entries[index].size;
        if (member.method != stored && left > 0) {
            if (member.method != deflate && member.method != deflate64) return Unpacked::Unsupported;
            const DeflateKind kind = member.method == deflate ? DeflateKind::Plain : DeflateKind::Deflate64;
            inflated = MakeDeflate64Decoder(packed, kind);
        }
        uint32_t crc = 0;
        while (left > 0) {
            const size_t wanted = std::min(left, pieceSize);
            if (m_room.size() < wanted) m_room.resize(wanted);
            const ptrdiff_t length = (inflated ? *inflated : packed).read(m_room.data(), wanted);
            if (length <= 0) return Unpacked::Damaged;
            const std::string_view piece(m_room.data(), static_cast<size_t>(length));
            crc = Crc32(crc, piece);
            left -= piece.size();
            if (!sink(piece)) return Unpacked::Stopped;
        }
        return !member.hasCrc || crc == member.crc ? Unpacked::Good : Unpacked::Damaged;
    }

    Stretch m_bytes;
    std::vector<Member> m_members;
    std::string m_room;
};

}  // namespace

std::unique_ptr<StubArchive> OpenStubZip(const Stretch& bytes) {
    auto archive = std::make_unique<ZipArchive>(bytes);
    return archive->readDirectory() ? std::move(archive) : nullptr;
}
