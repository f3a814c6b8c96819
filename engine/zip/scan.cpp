/*
 * Recovers an archive's structure from the marks of its records, without asking the directory.
 * Both full searches go through findMark, which moves a Window forward and lets its caller accept
 * or refuse each mark. ScanLocalHeaders walks from header to header, works out where the data
 * ends, if need be from the descriptor behind it, and appends a central header for the entry. The
 * other functions serve callers that weigh candidates themselves, reading a single header, the
 * descriptors before a place or the extent that an end record claims.
 */
#include "engine/zip/scan.h"

#include <algorithm>

#include "common/archives/bytes.h"

namespace {

// An archive seen through a window that moves forward.
class Window {
public:
    Window(const ZipVolumes& archive, size_t room) : m_archive(archive), m_size(archive.size()), m_room(room) {}

    // At least `wanted` bytes from there on, fewer only at the end or in front of what cannot be read.
    std::string_view at(uint64_t position, size_t wanted) {
        if (position >= m_size) return {};
        const uint64_t there = std::min<uint64_t>(wanted, m_size - position);
        // A reload overwrites the buffer, so a view from an earlier call dies with it: finish with
        // one before asking for the next.
        if (position < m_start || position + there > m_start + m_bytes.size()) {
            m_start = position;
            m_bytes.resize(std::min<uint64_t>(std::max<uint64_t>(wanted, m_room), m_size - position));
            m_bytes.resize(m_archive.readUpTo(m_start, m_bytes.data(), m_bytes.size()));
        }
        return std::string_view(m_bytes).substr(std::min<uint64_t>(position - m_start, m_bytes.size()));
    }

private:
    const ZipVolumes& m_archive;
    const uint64_t m_size;
    uint64_t m_start = 0;
    size_t m_room;
    std::string m_bytes;
};

bool readHeader(Window& window, uint64_t at, ZipLocalHeader& header) {
    ByteReader fixed(window.at(at, ZipLocalSize).substr(0, ZipLocalSize));
    if (fixed.u32() != ZipLocalMark) return false;
    ZipRecord& record = header.record;
    record.neededBy = fixed.u16();
    record.flags = fixed.u16();
    record.method = fixed.u16();
    record.dosTime = fixed.u32();
    record.crc = fixed.u32();
    record.packedSize = fixed.u32();
    record.size = fixed.u32();
    const uint16_t nameLength = fixed.u16(), extraLength = fixed.u16();
    // The mark also turns up by chance or within stored data, so implausible fields refuse the
    // header: methods from 100 on, a missing name anywhere but at the very start, an absurd
    // version. On false, `header` may already be partly overwritten.
    if (!fixed.ok() || record.method >= 100 || (nameLength == 0 && at != 0) || record.neededBy >= 0x7FFF) return false;
    ByteReader texts(window.at(at + ZipLocalSize, nameLength + extraLength));
    record.name = texts.text(nameLength);
    record.localExtra = texts.text(extraLength);
    header.dataAt = at + ZipLocalSize + nameLength + extraLength;
    return texts.ok();
}

// Local headers hold both long sizes in their field, whichever needs it.
void readLongSizes(ZipRecord& record) {
    ByteReader field(FindZipField(record.localExtra, ZipField::Zip64).value_or(""));
    if (field.left() < 16) return;
    const uint64_t original = field.u64(), packed = field.u64();
    // A short size that is not all ones is already the real one and stays: with size 0xFFFFFFFF
    // and packed size 1000 only the first is replaced.
    if (record.size == UINT32_MAX) record.size = original;
    if (record.packedSize == UINT32_MAX) record.packedSize = packed;
}

constexpr uint64_t nowhere = UINT64_MAX;

// Where the next accepted mark stands.
template <typename Accept>
uint64_t findMark(Window& window, uint64_t from, uint64_t size, const std::function<bool()>& cancelled, Accept accept) {
    // `bytes` points into the window's buffer, so `accept` must not move that same window. A
    // cancelled search ends like a fruitless one, with `nowhere`.
    while (from < size && !cancelled()) {
        const std::string_view bytes = window.at(from, 64 * 1024);
        if (bytes.size() < 4) break;
        for (size_t at = bytes.find("PK"); at != bytes.npos; at = bytes.find("PK", at + 1)) {
            if (at + 4 > bytes.size()) break;
            if (accept(ByteReader(bytes.substr(at)).u32(), from + at)) return from + at;
        }
        // Steps back three bytes so that a mark cut by the end of the view is seen whole next
        // time: after 65536 bytes from 0 the search resumes at 65533. A whole mark needs four
        // bytes, so none is offered twice.
        from += bytes.size() - 3;
        if (bytes.size() == 3 || from + 3 >= size) break;
    }
    return nowhere;
}

// Finds the end of data whose length stands behind it; gives where the next header begins.
uint64_t findDataEnd(const ZipVolumes& archive, Window& window, const std::function<bool()>& cancelled,
                     ZipLocalHeader& header) {
    const uint64_t size = archive.size();
    // In front of the next header stands a record whose packed size leads back to the data.
    const auto ends = [&](uint64_t at) {
        for (const ZipDescriptor& descriptor : ZipDescriptorsBefore(archive, at)) {
            // The descriptor must lead back to this entry's data, which normally rules out marks
            // inside the data, as in a stored archive. A short packed size may hold just the
            // remainder of a long one; the difference is then a whole multiple of ZipNumberEnd and
            // is added back.
            const uint64_t missing = descriptor.dataAt - header.dataAt;
            if (descriptor.dataAt < header.dataAt || missing % ZipNumberEnd != 0) continue;
            header.record.crc = descriptor.crc;
            header.record.packedSize = descriptor.packedSize + missing;
            header.record.size = descriptor.size;
            return true;
        }
        return false;
    };
    const uint64_t found = findMark(window, header.dataAt, size, cancelled, [&](uint32_t mark, uint64_t at) {
        return (mark == ZipLocalMark || mark == ZipCentralMark || mark == ZipEndMark) && ends(at);
    });
    // With no mark accepted, the archive may break off right behind a descriptor, so its very end
    // is tried too. Otherwise `nowhere` goes back, which the caller takes as cut data.
    return found != nowhere || !ends(size) ? found : size;
}

void fillCentralFields(ZipRecord& record, uint64_t at) {
    constexpr size_t mostLongNumbers = 28;
    record.headerAt = at;
    // Nothing tells the system any more. From DOS unzip takes names in a code page, also when they are marked as UTF-8.
    constexpr uint16_t windows = 11 << 8;
    record.madeBy = (record.neededBy & 0xFF) | (record.flags & ZipFlagUtf8 ? windows : 0);
    record.external = record.name.ends_with('/') ? ZipFolderBit : 0;
    record.centralExtra = WithoutField(record.localExtra, ZipField::Zip64);
    // The length of extra fields has 16 bits. 28 bytes stay free for long numbers, so 65507 is the
    // most that is kept; anything longer is dropped whole.
    if (record.centralExtra.size() > UINT16_MAX - mostLongNumbers) record.centralExtra.clear();
}

}  // namespace

std::string ScanLocalHeaders(const ZipVolumes& archive, const std::function<bool()>& cancelled) {
    Window window(archive, 256 * 1024);
    std::string directory;
    ZipLocalHeader header;
    const auto isHeader = [&](uint32_t mark, uint64_t at) {
        Window look(archive, 512);  // the search goes on in its own
        return mark == ZipLocalMark && readHeader(look, at, header);
    };
    uint64_t at = findMark(window, 0, archive.size(), cancelled, isHeader);
    while (at != nowhere && !cancelled() && readHeader(window, at, header)) {
        readLongSizes(header.record);
        uint64_t next = header.dataAt + header.record.packedSize;
        if (header.record.flags & ZipFlagDescriptor && header.record.packedSize == 0) {
            next = findDataEnd(archive, window, cancelled, header);
        } else if (header.record.flags & ZipFlagDescriptor && header.record.crc == 0) {
            // Web servers that send stored files know their sizes before, but not their check.
            ByteReader behind(window.at(next, 8));
            if (behind.u32() == ZipDescriptorMark) header.record.crc = behind.u32();
        }
        // The second test catches a long packed size so large that the sum wraps round. `nowhere`
        // from findDataEnd is caught by the first, and as the packed size is then still 0, the
        // rest of the archive is taken as data.
        const bool cut = next > archive.size() || next < header.dataAt;
        if (cut && header.record.packedSize == 0) {
            header.record.packedSize = archive.size() - header.dataAt;
            // Its size and check stood behind the data. With the zeros in their place an empty file would pass for it.
            header.record.crc = UINT32_MAX;
        }
        fillCentralFields(header.record, at);
        AppendCentralHeader(directory, header.record);
        if (cut) break;
        // After the data may come a record with its sizes; what else stands between two entries is passed over.
        const uint32_t mark = ByteReader(window.at(next, 4)).u32();
        if (mark == ZipCentralMark || mark == ZipEndMark) break;
        at = mark == ZipLocalMark ? next : findMark(window, next, archive.size(), cancelled, isHeader);
    }
    return directory;
}

ZipMarks FindZipMarks(const ZipVolumes& archive, const std::function<bool()>& cancelled) {
    Window window(archive, 1024 * 1024);
    ZipMarks marks;
    // Refusing each mark keeps the search going to the end. It only moves forward, so the lists
    // come out sorted, which ZipEndingAt's binary searches need.
    findMark(window, 0, archive.size(), cancelled, [&](uint32_t mark, uint64_t at) {
        if (mark == ZipLocalMark) marks.locals.push_back(at);
        if (mark == ZipCentralMark) marks.centrals.push_back(at);
        if (mark == ZipDescriptorMark) marks.descriptors.push_back(at);
        if (mark == ZipEndMark) marks.ends.push_back(at);
        return false;
    });
    return marks;
}

bool ReadZipLocalHeader(const ZipVolumes& archive, uint64_t at, ZipLocalHeader& header) {
    Window window(archive, 512);
    if (!readHeader(window, at, header)) return false;
    readLongSizes(header.record);
    fillCentralFields(header.record, at);
    return true;
}

std::vector<ZipDescriptor> ZipDescriptorsBefore(const ZipVolumes& archive, uint64_t at) {
    char bytes[ZipLongestDescriptor];
    const std::string_view before(bytes, std::min<uint64_t>(sizeof bytes, at));
    std::vector<ZipDescriptor> found;
    if (!archive.readAt(at - before.size(), bytes, before.size())) return found;
    // 24 and 16 are the forms with a mark, 24 and 20 those with 8-byte sizes. The same bytes can
    // pass as several: before 1000, a short marked record with packed size 100 puts the data at
    // 884, while its last 12 bytes alone give 888. The caller has to know which start is right.
    for (const size_t length : {24, 16, 20, 12}) {
        if (before.size() < length) continue;
        ByteReader record(before.substr(before.size() - length));
        const bool isMarked = length == 24 || length == 16, isLong = length == 24 || length == 20;
        if (isMarked && record.u32() != ZipDescriptorMark) continue;
        const uint32_t crc = record.u32();
        const uint64_t packed = isLong ? record.u64() : record.u32(), size = isLong ? record.u64() : record.u32();
        if (packed <= at - length) found.push_back({at - length - packed, packed, size, crc});
    }
    return found;
}

std::optional<ZipExtent> ZipEndingAt(const ZipVolumes& archive, const ZipMarks& marks, uint64_t endRecordAt) {
    constexpr size_t directorySizeAt = 12;
    char bytes[ZipEndSize];
    if (!archive.readAt(endRecordAt, bytes, sizeof bytes)) return std::nullopt;
    ByteReader record({bytes, sizeof bytes});
    record.skip(directorySizeAt);
    const uint64_t directorySize = record.u32(), directoryOffset = record.u32(), commentLength = record.u16();
    if (directorySize + directoryOffset > endRecordAt) return std::nullopt;
    // The directory must end right at the end record, and its offset counts from the archive's own
    // start, which need not be 0. For an end record at 5000 with size 300 and offset 700, the
    // directory is at 4700 and the archive begins at 4000.
    const uint64_t directoryAt = endRecordAt - directorySize;
    const ZipExtent extent{directoryAt - directoryOffset, directoryAt, endRecordAt + ZipEndSize + commentLength};
    const bool fits = extent.to <= archive.size() && std::ranges::binary_search(marks.centrals, directoryAt) &&
                      std::ranges::binary_search(marks.locals, extent.from);
    return fits ? std::optional(extent) : std::nullopt;
}
