/*
 * Compares each central record with its local header and the place of its data, and reports the
 * first disagreement in directory order. CheckZipHeaders first walks the directory alone to learn
 * where records and local headers begin, then checks pieces of it in parallel with checkEntry.
 * That goes on to checkDescriptor where the sizes follow the data. The threads share the sorted
 * places, which they only read, and one atomic number for the earliest error.
 */
#include "engine/zip/header_check.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "common/archives/bytes.h"
#include "common/archives/program_file.h"
#include "common/process/parallel.h"

namespace {

using namespace ZipHeaderError;

constexpr size_t longestName = 8318;
constexpr size_t together = 1024;  // entries that one thread takes at a time

// Behind the data stands a record with or without a mark, its sizes in 4 or in 8 bytes.
Kind checkDescriptor(const ZipDirectory& directory, const ZipEntry& entry, uint64_t at) {
    // Room for the longest form: mark 4, CRC 4 and two sizes of 8 bytes.
    char bytes[24] = {};
    if (at > directory.dataEnd()) return DataDescriptor;
    const size_t length = std::min<uint64_t>(sizeof bytes, directory.dataEnd() - at);
    if (!directory.readAt(at, bytes, length)) return DataDescriptor;
    // The sizes begin at 4 without a mark and at 8 with one. Mark and CRC themselves are not
    // compared.
    for (const size_t from : {4, 8}) {
        // The start is capped because substr throws beyond the end; a record that is cut then
        // fails at ok().
        ByteReader narrow(std::string_view(bytes, length).substr(std::min(from, length)));
        ByteReader wide = narrow;
        // Only the lower halves are compared here, so a size of 2^32 + 5 matches a stored 5.
        const bool isNarrow = narrow.u32() == static_cast<uint32_t>(entry.packedSize) &&
                              narrow.u32() == static_cast<uint32_t>(entry.size) && narrow.ok();
        if (isNarrow || (wide.u64() == entry.packedSize && wide.u64() == entry.size && wide.ok())) return Sound;
    }
    return DataDescriptor;
}

// `limit` is where the next entry begins, or the directory.
Kind checkEntry(const ZipDirectory& directory, const ZipEntry& entry, uint64_t limit, std::string& room) {
    if (entry.rawName.size() > longestName) return LongName;
    const size_t centralField = FindZipField(entry.extra, ZipField::Zip64).value_or("").size();
    // At most three numbers of 8 bytes and a volume of 4 make 28. A missing field and an empty one
    // both have size 0 and pass.
    if ((centralField > 0 && centralField < 8) || centralField > 28) return CentralField;
    if (entry.packedSize > directory.fileSize()) return LongPackedSize;
    // The first test keeps the unsigned difference in the second from wrapping.
    if (entry.headerAt > limit || limit - entry.headerAt < ZipLocalSize) return Offset;
    const uint64_t most = limit - entry.headerAt;

    // One read of up to 512 bytes serves header and names together; only longer ones need the
    // second read below.
    room.resize(std::min<uint64_t>(512, most));
    if (!directory.readAt(entry.headerAt, room.data(), room.size())) return Unknown;
    ByteReader header(room);
    if (header.u32() != ZipLocalMark) return Offset;
    header.skip(2);
    const uint16_t flags = header.u16();
    const uint16_t method = header.u16();
    header.skip(4);
    const uint32_t crc = header.u32();
    uint64_t packedSize = header.u32(), size = header.u32();
    const bool sizesFollow = flags & ZipFlagDescriptor;
    const uint16_t nameLength = header.u16(), extraLength = header.u16();
    if (nameLength != entry.rawName.size()) return sizesFollow ? NameLengthOfStream : NameLength;
    const size_t whole = ZipLocalSize + nameLength + extraLength;
    // Here, too, the order matters: most - whole is formed only once whole is known to fit.
    if (whole > most || entry.packedSize > most - whole) return Offset;
    if (whole > room.size()) {
        room.resize(whole);
        if (!directory.readAt(entry.headerAt, room.data(), whole)) return Unknown;
    }
    const std::string_view texts = std::string_view(room).substr(ZipLocalSize, nameLength + extraLength);
    if (texts.substr(0, nameLength) != entry.rawName) return Name;

    // Must be noted before the long sizes replace the marks of all ones, as the kind of error
    // reported below depends on it.
    const bool isLong = size == UINT32_MAX || packedSize == UINT32_MAX;
    const std::string_view field = FindZipField(texts.substr(nameLength), ZipField::Zip64).value_or("");
    if (isLong && !field.empty()) {
        if (field.size() < 8 || field.size() > 28) return LocalField;
        ByteReader longSizes(field);
        if (size == UINT32_MAX) size = longSizes.u64();
        if (packedSize == UINT32_MAX && longSizes.left()) packedSize = longSizes.u64();
    }
    // Under AES the local header says 99, while the entry already has the true method from its
    // extra field.
    if (method != entry.method && method != ZipMethodAes) return Unknown;
    // With this flag the sizes and CRC in the local header are not judged; the record behind the
    // data is.
    if (sizesFollow) return checkDescriptor(directory, entry, entry.headerAt + whole + entry.packedSize);
    if (size != entry.size) return isLong ? LongSize : Size;
    if (packedSize != entry.packedSize) return isLong ? LongPackedSize : PackedSize;
    if (crc != entry.crc && crc != 0 && entry.crc != 0) return Unknown;  // some writers leave it out in one place
    return Sound;
}

}  // namespace

uint16_t CheckZipHeaders(const ZipDirectory& directory) {
    std::vector<size_t> begins;    // of the records that each piece of work starts with
    std::vector<uint64_t> places;  // of the local headers, in the file's order
    std::string_view rest = directory.headers();
    ZipEntry entry;
    while (true) {
        // Records differ in length, so their starts are found only by walking; every 1024th is
        // noted for a thread to begin at.
        const size_t at = directory.headers().size() - rest.size();
        if (!directory.next(rest, entry)) break;
        if (places.size() % together == 0) begins.push_back(at);
        places.push_back(entry.headerAt);
    }
    if (!std::ranges::is_sorted(places)) std::ranges::sort(places);
    std::atomic<uint64_t> first = UINT64_MAX;  // the entry's number and its kind in the lower half
    RunParallel(begins.size(), WorkerCount(), [&](size_t piece, unsigned) {
        std::string_view records = directory.headers().substr(begins[piece]);
        std::string room;
        ZipEntry each;
        for (uint64_t i = 0; i < together && directory.next(records, each); ++i) {
            // Finds the next place that is strictly greater, so entries that share a local header
            // do not cut each other's limit to nothing.
            const auto next = std::ranges::upper_bound(places, each.headerAt);
            const uint64_t limit = next == places.end() ? directory.dataEnd() : std::min(*next, directory.dataEnd());
            const Kind kind = checkEntry(directory, each, limit, room);
            if (kind == Sound) continue;
            // The smallest number is the earliest entry, whichever thread finds it. The seventh
            // entry of piece 1 gives 1 * 1024 + 6 = 1030 in the bits above the kind.
            const uint64_t found = (piece * together + i) << 16 | kind;
            uint64_t known = first;
            // A failed exchange loads the current value into `known`, so the loop ends as soon as
            // another thread has stored an earlier error.
            while (found < known && !first.compare_exchange_weak(known, found)) {
            }
            return false;
        }
        return true;
    });
    // The cast cuts off the entry's number and leaves the kind.
    if (first != UINT64_MAX) return static_cast<uint16_t>(first);
    return directory.complete(places.size()) && !directory.isInFront() ? Sound : Unknown;
}

bool HasMisplacedSignature(const ZipDirectory& directory) {
    const std::optional<PeInfo> program = ReadPeInfo(directory.file());
    // True if the certificates do not end exactly with the file: at 1000 with 200 bytes they fit a
    // file of 1200, not one of 1500. A file without them gives false.
    return program && program->certificateSize != 0 &&
           uint64_t{program->certificateOffset} + program->certificateSize != directory.fileSize();
}
