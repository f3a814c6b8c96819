#include "engine/zip/directory.h"

#include <algorithm>
#include <filesystem>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "common/archives/bytes.h"
#include "common/text/coding.h"
#include "engine/zip/records.h"
#include "engine/zip/scan.h"

namespace {

constexpr uint64_t searchLimit = 10 * 1024 * 1024;  // how far before the file's end the end record may stand
constexpr uint64_t largest = uint64_t{4} << 30;     // of a directory
constexpr uint32_t mostVolumes = 10'000;
constexpr size_t locatorSize = 20, end64Size = 56;

}  // namespace

struct ZipDirectory::EndRecord {
    uint64_t entries, size, offset;
    uint32_t disk, directoryDisk;
    uint64_t at;  // where the records behind the directory begin
};

bool ZipDirectory::open(const std::string& path, std::error_code& reason) {
    m_ownName = std::filesystem::path(path).stem();
    if (!m_archive.open(path, reason)) return false;
    // Backups may be numbered, too: one that is whole is no piece.
    if (path.ends_with(".001") && !isArchiveEnd(fileSize())) m_archive.openPieces();
    return true;
}

bool ZipDirectory::isArchiveEnd(uint64_t place) const {
    constexpr size_t commentLengthAt = 20;
    std::string tail(std::min<uint64_t>(place, ZipEndSize + UINT16_MAX), 0);
    if (!readAt(place - tail.size(), tail.data(), tail.size())) return false;
    for (size_t at = tail.find("PK\5\6"); at != tail.npos; at = tail.find("PK\5\6", at + 1)) {
        ByteReader length(std::string_view(tail).substr(std::min(at + commentLengthAt, tail.size())));
        if (at + ZipEndSize + length.u16() == tail.size() && length.ok()) return true;
    }
    return false;
}

// What was recovered from a disk goes on with the rest of a cluster, which is empty, and with the next file.
bool ZipDirectory::precedesAnother() const {
    constexpr uint64_t largestCluster = 128 * 1024;
    if (!m_isStored || m_fileEnd == 0 || m_fileEnd >= fileSize()) return false;
    std::string behind(std::min(fileSize() - m_fileEnd, largestCluster), 0);
    if (!readAt(m_fileEnd, behind.data(), behind.size())) return false;
    const size_t begin = behind.find_first_not_of('\0');
    return begin != behind.npos && hasMark(m_fileEnd + begin, ZipLocalMark);
}

bool ZipDirectory::read(const Cancelled& cancelled) {
    if (findEnd(cancelled)) {
        replaceDamaged(cancelled);
        return true;
    }
    // The directory of a split archive may begin in an earlier volume.
    if (m_lastDisk && openVolumes(nullptr, cancelled)) return true;
    if (findWithoutEnd(cancelled)) return true;
    if (cancelled()) return false;
    // The last volume of a split archive begins within an entry or the directory, and the first one with a mark.
    if (!m_joined && !hasMark(0, ZipLocalMark)) m_archive.openFound();
    m_memory = ScanLocalHeaders(m_archive, cancelled);
    if (m_memory.empty() || cancelled()) return false;
    m_whole = false;
    m_shift = m_entries = m_lastDisk = 0;
    m_end = fileSize();
    return true;
}

// Behind a damaged header of the directory nobody finds the next one. What the entries' own headers tell stands in for
// it and all that follow, and for the one in front where that is damaged in part.
void ZipDirectory::replaceDamaged(const Cancelled& cancelled) {
    if (m_lastDisk || m_shift || m_isInFront || m_cutNumbers) return;  // their places count otherwise
    ZipEntry entry;
    std::string_view rest = headers(), last = rest;
    uint64_t found = 0;
    for (std::string_view header = rest; ParseCentralHeader(rest, entry); header = rest) {
        last = header;
        ++found;
    }
    if (rest.empty() || areAll(found)) return;
    const std::string others = ScanLocalHeaders(m_archive, cancelled);
    if (others.empty()) return;
    m_whole = false;
    if (std::string_view behind = last; ParseCentralHeader(behind, entry) && hasOwnHeader(entry)) last = behind;
    m_memory.resize(m_memory.size() - last.size());
    std::unordered_set<uint64_t> places;
    std::unordered_map<std::string, uint64_t> newest;
    for (rest = headers(); ParseCentralHeader(rest, entry);) {
        places.insert(entry.headerAt);
        newest[std::string(entry.rawName)] = entry.headerAt;
    }
    rest = others;
    for (std::string_view header = rest; ParseCentralHeader(rest, entry); header = rest) {
        // Some writers leave the old version of a replaced entry in front of the new one.
        const auto sameName = newest.find(std::string(entry.rawName));
        const bool isOld = sameName != newest.end() && entry.headerAt < sameName->second;
        if (!isOld && !places.contains(entry.headerAt)) m_memory += header.substr(0, header.size() - rest.size());
    }
}

bool ZipDirectory::openVolumes(const ZipVolumes::Ask& ask, const Cancelled& cancelled) {
    if (m_lastDisk == 0 || m_joined) return true;
    m_joined = m_archive.openOthers(m_lastDisk, ask);
    return m_joined && findEnd(cancelled);
}

// The last record that leads to a directory counts: a comment, or what follows the archive, may hold the mark too.
bool ZipDirectory::findEnd(const Cancelled& cancelled) {
    const uint64_t length = m_unloaded = fileSize();
    const uint64_t lowest =
        std::max(length - std::min(length, searchLimit), m_joined ? m_archive.startOf(m_lastDisk) : 0);
    std::string block;
    // Mostly the record is the last thing in the file. Alone it is found although something in front cannot be read.
    uint64_t blockAt = length, room = ZipEndSize;
    while (blockAt > lowest && !cancelled()) {
        const uint64_t below = std::min(blockAt - lowest, room);
        room = 128 * 1024;
        const uint64_t from = blockAt - below;
        // Each block reaches over the next one far enough for a record that stands across the border.
        block.resize(std::min<uint64_t>(below + ZipEndSize - 1, length - from));
        if (!readAt(from, block.data(), block.size())) return false;
        for (size_t at = block.rfind("PK\5\6"); at != block.npos;
             at = at ? block.rfind("PK\5\6", at - 1) : block.npos) {
            if (block.size() - at >= ZipEndSize && readEnd(from + at, std::string_view(block).substr(at, ZipEndSize)))
                return true;
        }
        blockAt = from;
    }
    return false;
}

// Where only the end record is lost, the directory still tells more than the local headers. It counts when it goes on,
// header by header, from the archive's last data to what is left of the end.
bool ZipDirectory::findWithoutEnd(const Cancelled& cancelled) {
    constexpr std::string_view mark = "PK\1\2";
    constexpr size_t mostBehind = end64Size + locatorSize + ZipEndSize + UINT16_MAX;
    std::string tail(std::min(fileSize(), searchLimit), 0);
    const uint64_t from = fileSize() - tail.size();
    if (!readAt(from, tail.data(), tail.size())) return false;
    for (size_t at = tail.find(mark); at != tail.npos && !cancelled(); at = tail.find(mark, at + 1)) {
        std::string_view rest = std::string_view(tail).substr(at);
        ZipEntry entry;
        const bool isFirst = ParseCentralHeader(rest, entry) && (from == 0 || entry.headerAt == 0);
        if (!isFirst) continue;
        for (m_entries = 1; ParseCentralHeader(rest, entry);) ++m_entries;
        if (rest.size() <= mostBehind && rest.find(mark) == rest.npos && endsAt(entry, from + at)) {
            m_end = from + at;
            m_memory.assign(tail, at, tail.size() - rest.size() - at);
            m_whole = false;
            m_isStored = true;
            m_shift = m_lastDisk = 0;
            return true;
        }
        at = tail.size() - rest.size() - 1;
    }
    return false;
}

// Whether the entry's data, perhaps with a record of its sizes, go up to that place.
bool ZipDirectory::endsAt(const ZipEntry& entry, uint64_t place) const {
    constexpr size_t lengthsAt = 26, longestDescriptor = 24;
    char bytes[ZipLocalSize];
    if (!hasMark(entry.headerAt, ZipLocalMark) || !readAt(entry.headerAt, bytes, sizeof bytes)) return false;
    ByteReader lengths(std::string_view(bytes, sizeof bytes).substr(lengthsAt));
    const uint64_t dataEnd = entry.headerAt + ZipLocalSize + lengths.u16() + lengths.u16() + entry.packedSize;
    return dataEnd <= place && place - dataEnd <= longestDescriptor;
}

bool ZipDirectory::hasMark(uint64_t at, uint32_t mark) const {
    char bytes[4];
    return at <= fileSize() && readAt(at, bytes, sizeof bytes) && ByteReader({bytes, sizeof bytes}).u32() == mark;
}

bool ZipDirectory::readZip64(uint64_t at, EndRecord& record) const {
    char bytes[end64Size];
    if (at < locatorSize || !readAt(at - locatorSize, bytes, locatorSize)) return false;
    ByteReader locator({bytes, locatorSize});
    if (locator.u32() != Zip64LocatorMark) return false;
    locator.skip(4);
    uint64_t recordAt = locator.u64();
    // With something in front of the archive the record stands later than it says, usually right before the locator.
    if (!hasMark(recordAt, Zip64EndMark)) recordAt = at - std::min<uint64_t>(at, locatorSize + end64Size);
    if (!hasMark(recordAt, Zip64EndMark) || !readAt(recordAt, bytes, end64Size)) return false;
    ByteReader found({bytes, end64Size});
    found.skip(16);
    record.disk = found.u32();
    record.directoryDisk = found.u32();
    found.skip(8);
    record.entries = found.u64();
    record.size = found.u64();
    record.offset = found.u64();
    record.at = recordAt;
    return true;
}

bool ZipDirectory::readEnd(uint64_t at, std::string_view bytes) {
    ByteReader reader(bytes);
    reader.skip(4);
    EndRecord record{};
    record.disk = reader.u16();
    record.directoryDisk = reader.u16();
    reader.skip(2);
    record.entries = reader.u16();
    record.size = reader.u32();
    record.offset = reader.u32();
    record.at = at;
    const uint16_t commentLength = reader.u16();
    const bool maximum = record.entries == UINT16_MAX || record.size == UINT32_MAX || record.offset == UINT32_MAX ||
                         record.disk == UINT16_MAX || record.directoryDisk == UINT16_MAX;
    // Some writers add the larger records without need, as zip does when it packs from a pipe; then the directory does
    // not end here either.
    if (maximum || (at >= locatorSize && hasMark(at - locatorSize, Zip64LocatorMark))) readZip64(at, record);

    const bool endsFile = at + ZipEndSize + commentLength == fileSize();
    // An empty archive is told from four bytes by chance by its place: at the file's end, or where it says, as after
    // the last entry was deleted in front of what somebody has put behind the archive.
    if (record.size == 0 && (record.entries != 0 || !(endsFile || record.offset == at))) return false;
    if (!m_joined) m_lastDisk = endsFile && record.disk < mostVolumes ? record.disk : 0;
    // Volumes that another program has joined, as cat does: the directory counts from beginnings that nobody knows now.
    if (!m_joined && m_lastDisk && hasMark(0, ZipDescriptorMark) && hasMark(sizeof(uint32_t), ZipLocalMark)) {
        m_lastDisk = 0;
        return false;
    }
    // The directory ends where the end records begin, whatever stands in front of the archive; else it is where they
    // say.
    uint64_t start = record.at - record.size;
    m_whole = record.size == 0 || (record.size <= record.at && hasMark(start, ZipCentralMark));
    if (!m_whole) {
        start = record.offset + m_archive.startOf(record.directoryDisk);
        if (start >= record.at || !hasMark(start, ZipCentralMark)) return false;
    }
    if (!load(start, record.at - start)) return false;

    m_entries = record.entries;
    m_end = start;
    m_shift = m_lastDisk || record.offset > start ? 0 : start - record.offset;
    m_cutNumbers = m_shift && m_shift % ZipNumberEnd == 0 && record.at == at && restoreNumbers();
    if (!placeEntries()) return false;
    m_isStored = true;
    m_remark.resize(std::min<uint64_t>(commentLength, fileSize() - at - ZipEndSize));
    m_fileEnd = at + ZipEndSize + m_remark.size();
    if (!readAt(at + ZipEndSize, m_remark.data(), m_remark.size())) m_remark.clear();
    return true;
}

// True directories do not overlap. A file can be made to hold the ends of a million that do.
bool ZipDirectory::load(uint64_t at, uint64_t size) {
    if (size > largest || size > m_unloaded) return false;
    m_unloaded -= size;
    m_memory.resize(size);
    if (readAt(at, m_memory.data(), size)) return true;
    m_memory.clear();
    return false;
}

// Films and pictures hardly pack: they are about as long as their packed data.
static uint64_t leastSize(const ZipRecord& record) {
    if (record.method == ZipMethodStored) return record.packedSize;
    const bool isLong = record.method == ZipMethodDeflate && record.packedSize > ZipNumberEnd / 2;
    return isLong ? record.packedSize - record.packedSize / 10 : 0;
}

// Entries follow one another, so each one's header is the next that stands at a place with the right lower half.
bool ZipDirectory::restoreNumbers() {
    std::vector<ZipRecord> records;
    std::string_view rest = headers();
    ZipEntry entry;
    uint64_t from = 0;
    while (true) {
        const std::string_view record = rest;
        if (!ParseCentralHeader(rest, entry)) break;
        uint64_t at = entry.headerAt + from / ZipNumberEnd * ZipNumberEnd;
        while (at < m_end && (at < from || !hasMark(at, ZipLocalMark))) at += ZipNumberEnd;
        if (at >= m_end) return false;
        records.push_back(ZipRecordOf(entry, record));
        records.back().headerAt = at;
        from = at + ZipLocalSize;
    }
    std::string restored;
    for (size_t i = 0; i < records.size(); ++i) {
        ZipRecord& record = records[i];
        const uint64_t room = (i + 1 < records.size() ? records[i + 1].headerAt : m_end) - record.headerAt;
        if (room > record.packedSize) record.packedSize += (room - record.packedSize) / ZipNumberEnd * ZipNumberEnd;
        while (record.size < leastSize(record)) record.size += ZipNumberEnd;
        AppendCentralHeader(restored, record);
    }
    m_memory = std::move(restored);
    m_shift = 0;
    return true;
}

// Whether the header at the last entry's place is its own. At the start of a cut archive stands another one's when the
// directory is that of an archive within it, which deflate has stored in blocks; the first entries may have one name,
// as "[Content_Types].xml". A single entry also has to reach up to the directory.
bool ZipDirectory::countsFromFile() const {
    ZipEntry last;
    for (std::string_view rest = headers(); ParseCentralHeader(rest, last);) continue;
    return hasOwnHeader(last) && (m_entries > 1 || endsAt(last, m_end));
}

bool ZipDirectory::hasOwnHeader(const ZipEntry& entry) const {
    ZipLocalHeader header;
    return ReadZipLocalHeader(m_archive, entry.headerAt, header) && header.record.name == entry.rawName;
}

// Archives behind a program may count from the file's start or from their own: the first entry tells. False: this is
// the directory of an archive that lies as an entry in a greater one, which is cut, or in its comment. Of archives that
// were only joined the last one counts.
bool ZipDirectory::placeEntries() {
    std::string_view rest = headers();
    ZipEntry first;
    const bool hasEntries = ParseCentralHeader(rest, first);
    const bool isElsewhere =
        hasEntries && !hasMark(first.headerAt + m_shift, ZipLocalMark) && hasMark(first.headerAt, ZipLocalMark);
    if (isElsewhere && (!hasMark(0, ZipLocalMark) || countsFromFile())) m_shift = 0;
    m_isInFront =
        !m_whole && !m_lastDisk && hasEntries && first.headerAt > m_end && hasMark(first.headerAt, ZipLocalMark);
    if (m_isInFront) {
        m_whole = true;
        m_end += m_memory.size();  // which goes up to the end record, the entries included
    }
    return m_shift == 0 || !hasMark(0, ZipLocalMark) || (hasEntries && (isArchiveEnd(m_shift) || beginsAnew()));
}

bool ZipDirectory::beginsAnew() const {
    std::string before(std::min<uint64_t>(m_shift, 4096), 0), again(before.size(), 0);
    const uint64_t at = m_shift - before.size();
    return readAt(at, before.data(), before.size()) && readAt(at + m_shift, again.data(), again.size()) &&
           before == again;
}

bool ZipDirectory::next(std::string_view& rest, ZipEntry& entry) const {
    if (!ParseCentralHeader(rest, entry)) return false;
    // What was packed from a pipe may have no name.
    if (entry.rawName.empty() && entry.unicodeName.empty() && !entry.isFolder()) entry.unicodeName = m_ownName;
    entry.headerAt += m_shift + m_archive.startOf(entry.disk);
    entry.coding = &m_coding;
    return true;
}

std::string ZipDirectory::commentOn(const ZipEntry& entry, std::string_view record) const {
    const std::string comment = ZipRecordOf(entry, record).comment;
    return entry.flags & ZipFlagUtf8 ? comment : m_coding.comment(comment).substr(0, UINT16_MAX);
}

void ZipDirectory::judgeNames(const std::string& path, EngineRun* run) {
    m_coding = JudgeNames(path, run, [&](const auto& look) {
        constexpr size_t flagsAt = 8, lengthsAt = 28;
        for (std::string_view rest = m_memory; rest.size() >= ZipCentralSize;) {
            ByteReader lengths(rest.substr(lengthsAt));
            const uint16_t nameLength = lengths.u16(), extraLength = lengths.u16(), commentLength = lengths.u16();
            const std::string_view name = rest.substr(ZipCentralSize, nameLength);
            if (!IsAscii(name)) {
                const bool isMarked = ByteReader(rest.substr(flagsAt)).u16() & ZipFlagUtf8 && IsValidUtf8(name);
                ZipEntry entry;
                std::string_view record = rest;
                if (!isMarked && ParseCentralHeader(record, entry) && entry.unicodeName.empty()) look(name);
            }
            rest.remove_prefix(std::min(rest.size(), ZipCentralSize + nameLength + extraLength + commentLength));
        }
    });
}
