/*
 * Finds archives that do not begin where their file does, in two ways. findArchiveMark goes
 * forward in chunks: a table of byte pairs picks the places worth a look, markAt compares the
 * marks there, and for most kinds a function then checks the header, read anew from the file.
 * findZipFromEnd goes backwards, from the end record to the directory and from there to the
 * entries, which must really stand where the directory says. Both give places counted from the
 * beginning of the file.
 */
#include "common/archives/carried_archives.h"

#include <zlib.h>

#include <algorithm>
#include <bitset>

#include "common/archives/crc16.h"

namespace {

constexpr uint64_t SearchLength = 8 * 1024 * 1024, RarSearchLength = 1024 * 1024;
// Chunks are read with LongestMark bytes more than are searched, so a mark across a border is seen
// whole. The NSIS mark, with 16 bytes, needs all of them.
constexpr size_t ChunkSize = 256 * 1024, LongestMark = 16;
// ARJ and LZH headers that claim to be longer than this are not accepted, as their checksums could
// not be worked out.
constexpr size_t LongestHeader = 4096;
constexpr int MostTries = 1000;  // a file made of marks must not keep the window waiting

uint32_t crc32Of(std::string_view bytes) {
    return static_cast<uint32_t>(
        ::crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), static_cast<uInt>(bytes.size())));
}

bool isSevenZip(Bytes header) {
    // The checksum at 8 covers the 20 bytes from 12 to 31, so 32 bytes must be there.
    return header.size() >= 32 && header.u32(8) == crc32Of(header.text().substr(12, 20));
}

bool isCabinet(Bytes header) {
    // The place of the file table, at 16, must lie behind the fixed header of 36 bytes and before
    // the cabinet's end.
    return header.size() >= 36 && header.u32(4) == 0 && header.u32(8) > 36 && header.at(25) == 1 &&
           header.u32(16) >= 36 && header.u32(16) < header.u32(8);
}

bool isArj(Bytes header) {
    const size_t size = header.u16(2);
    // The checksum follows the header's bytes: with a size of 30 they are 4 to 33, the checksum is
    // 34 to 37, and 38 bytes are needed.
    return size > 0 && size + 8 <= header.size() && header.u32(4 + size) == crc32Of(header.text().substr(4, size));
}

// Levels 2 and 3 keep the header's CRC-16 in an extended header of type 0, which counts as zero itself.
bool isLongLzh(Bytes header) {
    const bool level3 = header.at(20) == 3;
    const size_t width = level3 ? 4 : 2;
    // Level 2 has its total length in the first two bytes. Level 3 has it at 24, and its first two
    // bytes tell the width of the size fields, 4.
    const size_t total = level3 ? header.u32(24) : header.u16(0);
    if (total > header.size() || (level3 && header.u16(0) != 4)) return false;
    size_t at = level3 ? 28 : 24;
    // Each extended header is a size, a type byte and its data. There must be room for the size,
    // the type and the two bytes of a CRC.
    while (at + width + 3 <= total) {
        const size_t size = level3 ? header.u32(at) : header.u16(at);
        // A size of 0 ends the chain. Without this check `at` would stand still and the loop would
        // not end.
        if (size < width + 1) return false;
        if (header.at(at + width) == 0) {
            std::string zeroed(header.text().substr(0, total));
            zeroed[at + width + 1] = zeroed[at + width + 2] = 0;
            return Crc16(0, zeroed) == header.u16(at + width + 1);
        }
        at += size;
    }
    return false;
}

bool isLzh(Bytes header) {
    if (header.at(20) > 3) return false;
    if (header.at(20) > 1) return isLongLzh(header);
    const size_t size = header.at(0);
    if (size < 20 || size + 2 > header.size()) return false;
    uint8_t sum = 0;
    // Levels 0 and 1 have a plain sum, modulo 256, of the `size` bytes from 2 on. At least 20 of
    // them are needed for the level at 20 to be among them.
    for (size_t i = 2; i < size + 2; ++i) sum = static_cast<uint8_t>(sum + header.at(i));
    return sum == header.at(1);
}

// 7-Zip's installers have their configuration right before the archive, and it belongs to it.
uint64_t withConfiguration(const ProbedFile& file, uint64_t begin, uint64_t archive) {
    constexpr uint64_t LongestText = 16 * 1024, Blanks = 4;
    // Not before `begin`: what stands there is not part of the search.
    const uint64_t from = std::max(begin, archive > LongestText ? archive - LongestText : 0);
    const std::string before = file.read(from, archive - from);
    constexpr std::string_view First = ";!@Install@!", Last = ";!@InstallEnd@!";
    const size_t last = before.rfind(Last);
    // The end mark must lie right before the archive, with at most 4 bytes between; one further
    // away belongs to something else.
    if (last == std::string::npos || last + Last.size() + Blanks < before.size()) return archive;
    const size_t first = before.rfind(First, last);
    return first == std::string::npos ? archive : from + first;
}

size_t pairOf(char first, char second) {
    // Through uint8_t, as char may be signed: 0xEF would turn negative and the index would leave
    // the table. "\xEF\xBE" gives 0xEFBE.
    return static_cast<uint8_t>(first) << 8 | static_cast<uint8_t>(second);
}

// The first two bytes of all marks; they keep nearly everything away from the slower tests.
const std::bitset<65536>& markBegins() {
    static const auto begins = [] {
        std::bitset<65536> pairs;
        // A mark that markAt is to find needs its first two bytes here, or it is never compared.
        // "-l" serves both "-lh" and "-lz".
        for (const std::string_view pair : {"7z", "Ra", "MS", "DG", "-l", "-p", "\x60\xEA", "\xEF\xBE", "\xD0\xCF"})
            pairs.set(pairOf(pair[0], pair[1]));
        return pairs;
    }();
    return begins;
}

class MarkSearch {
public:
    MarkSearch(const ProbedFile& file, uint64_t begin) : m_file(file), m_begin(begin) {}

    std::optional<Finding> run() {
        const auto& begins = markBegins();
        const uint64_t end = std::min(m_file.size(), m_begin + SearchLength);
        for (uint64_t at = m_begin; at < end; at += ChunkSize) {
            const std::string chunk = m_file.read(at, ChunkSize + LongestMark);
            // The surplus bytes are only there to complete marks; they are searched as the
            // beginning of the next chunk.
            const size_t count = std::min<uint64_t>({ChunkSize, chunk.size(), end - at});
            for (size_t i = 0; i < count; ++i)
                if (begins[pairOf(chunk[i], chunk[i + 1])])  // behind the last one stands a zero byte
                    if (auto found = markAt(at + i, Bytes(chunk).from(i))) return found;
            // When the tries are used up, headerIs refuses by itself, but the rest of this chunk
            // is still searched for marks that need no header check.
            if (m_tries >= MostTries) break;
        }
        return {};
    }

private:
    bool headerIs(bool (*right)(Bytes), uint64_t at) {
        // Counted before the read, since it is the reads that take the time.
        if (++m_tries > MostTries) return false;
        const std::string header = m_file.read(at, LongestHeader);
        return right(Bytes(header));
    }

    std::optional<Finding> markAt(uint64_t at, Bytes mark) {
        const auto found = [](ArchiveTypeCode type, uint64_t offset, SevenZipFormatId format = SevenZipFormatId::None) {
            return Finding{type, TarArchiveKind::Unknown, format, offset};
        };
        // The mark is compared first and headerIs called last, so bytes that only share a pair
        // with a mark cost no try.
        if (mark.starts("7z\xBC\xAF\x27\x1C") && headerIs(isSevenZip, at))
            return found(ArchiveTypeCode::SevenZip, withConfiguration(m_file, m_begin, at), SevenZipFormatId::SevenZip);
        // Behind the mark of an older RAR archive stands the archive's own header, type 0x73.
        if (at - m_begin < RarSearchLength && mark.starts("Rar!\x1A\7\0") && mark.at(9) == 0x73)
            return found(ArchiveTypeCode::Rar, at, SevenZipFormatId::Rar);
        if (at - m_begin < RarSearchLength && mark.starts("Rar!\x1A\7\1\0"))
            return found(ArchiveTypeCode::Rar, at, SevenZipFormatId::Rar5);
        if (mark.starts("MSCF") && headerIs(isCabinet, at)) return found(ArchiveTypeCode::Cab, at);
        // The mark stands at byte 2 of an LZH header. Found at 1002 it means an archive at 1000,
        // which must not lie before m_begin.
        if (mark.at(0) == '-' && mark.at(4) == '-' && (mark.has(1, "lh") || mark.has(1, "lz") || mark.has(1, "pm")) &&
            at >= m_begin + 2 && headerIs(isLzh, at - 2))
            return found(ArchiveTypeCode::Lzh, at - 2);
        if (mark.starts("\x60\xEA") && mark.at(10) == 2 && headerIs(isArj, at)) return found(ArchiveTypeCode::Arj, at);
        if (mark.starts("DGCA ") && mark.has(6, "\0")) return found(ArchiveTypeCode::Dgca, at);
        // Here the mark stands 4 bytes behind the beginning.
        if (mark.starts("\xEF\xBE\xAD\xDENullsoftInst") && at >= m_begin + 4)
            return found(ArchiveTypeCode::SevenZip, at - 4, SevenZipFormatId::Nsis);
        if (mark.starts("\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1") &&
            headerIs([](Bytes header) { return header.has(28, "\xFE\xFF"); }, at))
            return found(ArchiveTypeCode::SevenZip, at, SevenZipFormatId::Compound);
        return {};
    }

    const ProbedFile& m_file;
    uint64_t m_begin;
    int m_tries = 0;
};

// `end` is a place in the file, where the directory stops; `size` and `offset` are what the record
// claims and are not checked yet.
struct Directory {
    uint64_t end = 0, size = 0, offset = 0;
    bool isOfSet = false;  // its entries may lie in other volumes
};

// What the end record says, or its 64-bit twin, which ends right before the locator.
Directory directoryOf(Bytes tail, size_t record, uint64_t tailAt) {
    constexpr size_t LocatorSize = 20, Record64Size = 56;
    const bool isOfSet = tail.u16(record + 4) != 0;
    // Without 76 bytes in front of the record there is no room for locator and twin. If either
    // mark is missing, the 32-bit numbers count.
    if (record >= LocatorSize + Record64Size && tail.has(record - LocatorSize, "PK\6\7")) {
        const size_t record64 = record - LocatorSize - Record64Size;
        if (tail.has(record64, "PK\6\6"))
            return {tailAt + record64, tail.u64(record64 + 40), tail.u64(record64 + 48), isOfSet};
    }
    return {tailAt + record, tail.u32(record + 12), tail.u32(record + 16), isOfSet};
}

struct EntryPlaces {
    // The start values are crossed, so lowest > highest tells that no entry was seen.
    uint64_t lowest = UINT64_MAX, highest = 0;
};

// What the directory names; its order need not be that of the file.
EntryPlaces entryPlaces(Bytes directory) {
    constexpr size_t EntrySize = 46;
    EntryPlaces places;
    for (size_t at = 0; directory.has(at, "PK\1\2");) {
        const uint64_t place = directory.u32(at + 42);
        places = {std::min(places.lowest, place), std::max(places.highest, place)};
        // The name, the extra field and the comment follow the fixed 46 bytes. With a name of 8
        // bytes and nothing else the next entry is 54 further on.
        at += EntrySize + directory.u16(at + 28) + directory.u16(at + 30) + directory.u16(at + 32);
    }
    return places;
}

std::optional<uint64_t> beginOfZip(const ProbedFile& file, const Directory& directory) {
    constexpr size_t LongestLook = 1024 * 1024;
    // Both subtractions below would wrap around with numbers that are too large, so they are
    // compared first.
    if (directory.size > directory.end || directory.offset > directory.end - directory.size) return {};
    const uint64_t at = directory.end - directory.size;
    // Behind a program of 1000 bytes a directory at 5000 may say 4000: `before` is 1000, the
    // lowest entry 0, the begin 1000. If it says 5000, `before` is 0, the lowest entry 1000, and
    // the begin the same.
    const uint64_t before = at - directory.offset;  // offsets may count from the archive's own begin
    // Of a longer directory only the first MiB is looked at, so lowest and highest are those of
    // the entries in it.
    const std::string entries = file.read(at, std::min<uint64_t>(directory.size, LongestLook));
    const EntryPlaces places = entryPlaces(Bytes(entries));
    if (places.lowest > places.highest) return {};
    const auto isEntry = [&](uint64_t place) { return file.read(before + place, 4) == "PK\3\4"; };
    // Where the first entry is damaged, the last one shows that the directory belongs to what stands in front of it.
    const bool isThere = isEntry(places.lowest) || (!directory.isOfSet && isEntry(places.highest));
    return isThere ? std::optional(before + places.lowest) : std::nullopt;
}

}  // namespace

std::optional<ZipPlace> findZipFromEnd(const ProbedFile& file) {
    constexpr size_t RecordSize = 22, LongestComment = 65535, Before = 76;
    constexpr int MostRecords = 16;
    if (file.size() < RecordSize) return {};
    // Room for the record with the longest comment, and for the 76 bytes of locator and 64-bit
    // twin in front of it.
    const uint64_t tailSize = std::min<uint64_t>(file.size(), RecordSize + LongestComment + Before);
    const uint64_t tailAt = file.size() - tailSize;
    const std::string bytes = file.read(tailAt, tailSize);
    const Bytes tail(bytes);
    size_t record = bytes.size();
    for (int i = 0; i < MostRecords && record > 0; ++i) {
        // Each search begins one byte before the last find. The mark may also stand by chance in a
        // comment or in data, so a candidate that does not fit leads to the one before it.
        record = bytes.rfind("PK\5\6", record - 1);
        if (record == std::string::npos) break;
        const size_t end = record + RecordSize + tail.u16(record + 20);
        // A comment that would reach beyond the file shows that this is no end record.
        if (end > bytes.size()) continue;
        if (auto begin = beginOfZip(file, directoryOf(tail, record, tailAt)))
            return ZipPlace{*begin, end == bytes.size()};
    }
    return {};
}

uint64_t endOfSevenZip(const ProbedFile& file, uint64_t begin) {
    constexpr size_t headerSize = 32;
    const std::string bytes = file.read(begin, headerSize);
    const Bytes header(bytes);
    // The header's two numbers are the distance from its end to the closing table and that table's
    // size: 1000 and 200 give begin + 32 + 1200.
    return header.starts("7z\xBC\xAF\x27\x1C") ? begin + headerSize + header.u64(12) + header.u64(20) : 0;
}

std::optional<Finding> findArchiveMark(const ProbedFile& file, uint64_t begin) {
    return MarkSearch(file, begin).run();
}
