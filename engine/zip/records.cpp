/*
 * Builds the headers, descriptors and end records of a ZIP archive and the extra fields that go
 * into them. ZipRecordOf() turns an entry of an existing directory into a ZipRecord, and the
 * functions that append headers and descriptors write such a record behind what the buffer already
 * holds. Sizes and offsets too long for a header are replaced there by the highest value and stand
 * in full in a Zip64 field. AppendEndRecords() comes last, as it needs the final place and size of
 * the directory.
 */
#include "engine/zip/records.h"

#include <algorithm>

#include "common/archives/bytes.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/codecs/inflate.h"

namespace {

// Two numbers of 8 bytes, and three with the header's offset; the 4 bytes of id and length that
// precede them are added where the field is written.
constexpr size_t zip64LocalSize = 16, zip64CentralSize = 24;

uint32_t clamp32(uint64_t value) {
    return static_cast<uint32_t>(std::min<uint64_t>(value, UINT32_MAX));
}

uint16_t clamp16(uint64_t value) {
    return static_cast<uint16_t>(std::min<uint64_t>(value, UINT16_MAX));
}

bool isLong(uint64_t value) {
    // The highest value itself counts as long, because in a header it refers the reader to the
    // Zip64 field.
    return value >= UINT32_MAX;
}

// Takes the bytes out of the writer again, so that many headers share one buffer.
class Appending {
public:
    // The writer goes on behind the bytes already there. Until the destructor swaps them back, the
    // target does not hold them and must not be used.
    explicit Appending(std::string& target) : m_target(target) { out.bytes.swap(target); }
    ~Appending() { out.bytes.swap(m_target); }
    ByteWriter out;

private:
    std::string& m_target;
};

}  // namespace

size_t ZipCentralLength(std::string_view record) {
    ByteReader header(record);
    // The three lengths begin at offset 28. With a name of 8 bytes, an extra field of 24 and no
    // comment, the record has 46 + 8 + 24 = 78 bytes.
    header.skip(28);
    const size_t name = header.u16(), extra = header.u16(), comment = header.u16();
    return ZipCentralSize + name + extra + comment;
}

ZipRecord ZipRecordOf(const ZipEntry& entry, std::string_view record) {
    ZipRecord made;
    ByteReader header(record);
    header.skip(10);
    made.method = header.u16();  // as stored: 99 for AES
    header.skip(24);
    made.internal = header.u16();
    made.name = entry.rawName;
    // AppendCentralHeader() adds a Zip64 field of its own where one is needed; the old one would
    // be a second, with outdated numbers.
    made.centralExtra = WithoutField(entry.extra, ZipField::Zip64);
    const size_t before = ZipCentralSize + entry.rawName.size() + entry.extra.size();
    made.comment = record.substr(before, ZipCentralLength(record) - before);
    made.size = entry.size;
    made.packedSize = entry.packedSize;
    made.headerAt = entry.headerAt;
    made.crc = entry.crc;
    made.dosTime = entry.dosTime;
    made.external = entry.external;
    made.madeBy = entry.madeBy;
    made.neededBy = entry.neededBy;
    made.flags = entry.flags;
    return made;
}

void AppendLocalHeader(std::string& bytes, const ZipRecord& record) {
    Appending header(bytes);
    const bool known = !record.sizesFollow();
    // AppendDescriptor() makes the same test. Both must come to the same answer for an entry,
    // since the Zip64 field here tells readers that the descriptor has sizes of 8 bytes.
    const bool longSizes = record.longSizes || isLong(record.size) || isLong(record.packedSize);
    const size_t extra = record.localExtra.size() + (longSizes ? 4 + zip64LocalSize : 0);
    header.out.u32(ZipLocalMark).u16(record.neededBy).u16(record.flags).u16(record.method).u32(record.dosTime);
    header.out.u32(known ? record.crc : 0);
    header.out.u32(longSizes ? UINT32_MAX : known ? clamp32(record.packedSize) : 0);
    header.out.u32(longSizes ? UINT32_MAX : known ? clamp32(record.size) : 0);
    header.out.u16(clamp16(record.name.size())).u16(clamp16(extra)).text(record.name);
    if (longSizes) {
        // The sizes stand here even when they follow the data, too: unzip takes those of exactly 0xFFFFFFFF from here.
        header.out.u16(ZipField::Zip64).u16(zip64LocalSize).u64(record.size).u64(record.packedSize);
    }
    header.out.text(record.localExtra);
}

void AppendCentralHeader(std::string& bytes, const ZipRecord& record) {
    Appending header(bytes);
    // One long number makes all of them long: behind an entry of exactly 0xFFFFFFFF bytes unzip expects the sizes in
    // this field, whatever the header says.
    const bool allLong = isLong(record.size) || isLong(record.packedSize) || isLong(record.headerAt);
    const auto number = [&](uint64_t value) { return allLong ? UINT32_MAX : static_cast<uint32_t>(value); };
    const size_t extra = record.centralExtra.size() + (allLong ? 4 + zip64CentralSize : 0);
    header.out.u32(ZipCentralMark).u16(record.madeBy);
    header.out.u16(allLong ? std::max(record.neededBy, Zip64Version) : record.neededBy);
    header.out.u16(record.flags).u16(record.method).u32(record.dosTime).u32(record.crc);
    header.out.u32(number(record.packedSize)).u32(number(record.size));
    header.out.u16(clamp16(record.name.size())).u16(clamp16(extra)).u16(clamp16(record.comment.size()));
    header.out.u16(0).u16(record.internal).u32(record.external).u32(number(record.headerAt)).text(record.name);
    if (allLong) {
        header.out.u16(ZipField::Zip64).u16(zip64CentralSize);
        // The Zip64 field has the unpacked size first, the other way round than the fixed part of
        // the header.
        header.out.u64(record.size).u64(record.packedSize).u64(record.headerAt);
    }
    header.out.text(record.centralExtra).text(record.comment);
}

void AppendDescriptor(std::string& bytes, const ZipRecord& record) {
    Appending header(bytes);
    header.out.u32(ZipDescriptorMark).u32(record.crc);
    if (record.longSizes || isLong(record.size) || isLong(record.packedSize))
        header.out.u64(record.packedSize).u64(record.size);
    else
        header.out.u32(clamp32(record.packedSize)).u32(clamp32(record.size));
}

ZipPackage ZipPackageOf(std::string_view archive) {
    if (MatchAnyPattern(archive, "*.msix;*.msixbundle;")) return ZipPackage::Msix;
    return MatchAnyPattern(archive, "*.appx;*.appxbundle;") ? ZipPackage::Appx : ZipPackage::None;
}

void AppendEndRecords(std::string& bytes, uint64_t entries, uint64_t directoryAt, uint64_t directorySize,
                      std::string_view comment, ZipPackage package) {
    Appending records(bytes);
    const uint64_t end = directoryAt + directorySize;
    const bool isPackage = package != ZipPackage::None;
    // Testing the end covers directoryAt too, which is never greater. 65535 entries already need
    // the long record, as that count is the sign to look there.
    if (entries >= UINT16_MAX || isLong(directorySize) || isLong(end) || isPackage) {
        // The 44 bytes are what follows the length itself: two versions, two disk numbers and four
        // long numbers, 2 + 2 + 4 + 4 + 32.
        records.out.u32(Zip64EndMark).u64(44).u16(Zip64Version).u16(Zip64Version).u32(0).u32(0);
        records.out.u64(entries).u64(entries).u64(directorySize).u64(directoryAt);
        // The locator points to the Zip64 record by `end`, so these records must be written
        // directly behind the directory.
        records.out.u32(Zip64LocatorMark).u32(0).u64(end).u32(1);
    }
    const uint16_t disk = package == ZipPackage::Appx ? UINT16_MAX : 0;
    // Packages refer to the long record even for small numbers: with 3 entries the count here is
    // 65535, and the 3 stands above.
    const uint16_t count = isPackage ? UINT16_MAX : clamp16(entries);
    records.out.u32(ZipEndMark).u16(disk).u16(disk).u16(count).u16(count);
    records.out.u32(isPackage ? UINT32_MAX : clamp32(directorySize)).u32(isPackage ? UINT32_MAX : clamp32(directoryAt));
    records.out.u16(clamp16(comment.size())).text(comment);
}

uint16_t ZipVersionNeeded(uint16_t method, bool zip64, bool folder) {
    if (zip64) return Zip64Version;
    switch (method) {
        case ZipMethodStored:
            return folder ? 20 : 10;
        case ZipMethodDeflate64:
            return 21;
        case ZipMethodBzip2:
            return 46;
        case ZipMethodLzma:
        case ZipMethodPpmd:
            return 63;
        default:
            return 20;
    }
}

uint16_t ZipMadeBy(uint16_t neededBy) {
    constexpr uint16_t host = 3 << 8;
    // The high byte is the host, the low byte the version: 20 gives 768 + 40 = 808, and 63 gives
    // 831.
    return host | (neededBy <= 20 ? 40 : neededBy);
}

void AddUnicodeName(std::string& extra, const ZipRecord& record) {
    // The facts are a version byte and the CRC of 4 bytes. The limit of 65498 leaves room for a
    // central Zip64 field, so that both together still fit a length of 16 bits.
    constexpr size_t facts = 5, most = UINT16_MAX - (4 + zip64CentralSize) - 4 - facts;
    const std::string& name = record.name;
    const bool isMarked = (record.flags & ZipFlagUtf8) && !IsAscii(name) && IsValidUtf8(name);
    if (!isMarked || !extra.empty() || name.size() > most) return;
    ByteWriter field;
    field.u16(ZipField::UnicodeName).u16(static_cast<uint16_t>(facts + name.size())).u8(1).u32(Crc32(0, name));
    extra = field.text(name).bytes;
}

std::string WithoutField(std::string_view extra, uint16_t id) {
    std::string kept;
    ByteReader fields(extra);
    while (fields.left() >= 4) {
        const size_t from = fields.position();
        const uint16_t found = fields.u16(), size = fields.u16();
        if (size > fields.left()) break;  // it would swallow what is added behind it
        fields.skip(size);
        // Fields are copied whole, with id and length. Without the first of two fields that hold
        // 16 and 5 bytes, 9 bytes remain.
        if (found != id) kept += extra.substr(from, fields.position() - from);
    }
    return kept;
}

std::string ZipUnixTime(FileTime written) {
    const timespec time = ToTimespec(written);
    // The field has 32 bits for the seconds; a time that does not fit gets no field instead of a
    // wrong date.
    if (written == NoTime || time.tv_sec < INT32_MIN || time.tv_sec > INT32_MAX) return {};
    ByteWriter field;
    field.u16(ZipField::UnixTime).u16(5).u8(1).u32(static_cast<uint32_t>(time.tv_sec));
    return field.bytes;
}

std::string ZipWindowsTimes(FileTime written, FileTime read, FileTime created) {
    if (written == NoTime) return {};
    // A missing time of reading or creation becomes 0, because the three places are fixed; without
    // a time of writing there is no field at all.
    const auto steps = [](FileTime time) { return time == NoTime ? 0 : ToWindowsTime(time); };
    ByteWriter field;
    // The length of 32 is made up of 4 reserved bytes, 4 for the tag and its size, and 24 for
    // three times of 8 bytes.
    field.u16(ZipField::WindowsTimes)
        .u16(32)
        .u32(0)
        .u16(1)
        .u16(24)
        .u64(steps(written))
        .u64(steps(read))
        .u64(steps(created));
    return field.bytes;
}
