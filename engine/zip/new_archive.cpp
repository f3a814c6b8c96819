/*
 * Builds the new version of an archive next to the old one. open() or openWithAnyPrefix() reads
 * the old directory and works out where each entry's bytes end; begin() starts the output; keep()
 * and add() then append data and collect central headers in m_records. commit() writes those
 * headers, the end records and whatever followed the old archive. Since offsets are taken from the
 * output's position, a header must be recorded with the position from before its entry was
 * written.
 */
#include "engine/zip/new_archive.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <numeric>

#include "common/archives/bytes.h"
#include "common/archives/program_file.h"
#include "common/files/disk_names.h"
#include "common/process/parallel.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/zip/header_check.h"
#include "engine/zip/reader.h"
#include "engine/zip/zip_handler.h"

namespace {

// The first three are places in a local header, the last one is in a central header.
constexpr size_t flagsAt = 6, timeAt = 10, lengthsAt = 26, headerPlaceAt = 42;
constexpr size_t longNumbers = 32;           // room for the ZIP64 field
constexpr size_t largestPrefixByOthers = 4;  // the mark of a set of volumes that became one file

template <typename Number>
void patch(std::string& bytes, size_t at, Number value) {
    // Copied bytewise because these places need not be aligned for the number's type. The number's
    // size matters: it decides how many bytes are overwritten.
    memcpy(bytes.data() + at, &value, sizeof value);
}

std::string changedExtra(std::string_view extra, const ZipHeaderChange& change, bool isPackage) {
    // The field with the Unicode name repeats the old name, so it goes when the name changes. Time
    // fields go when either time changes, since keep() writes them anew, and packages lose them in
    // any case.
    std::string kept = change.name ? WithoutField(extra, ZipField::UnicodeName) : std::string(extra);
    if (!change.written && !change.created && !isPackage) return kept;
    for (const uint16_t times : {ZipField::UnixTime, ZipField::WindowsTimes, ZipField::OldUnix})
        kept = WithoutField(kept, times);
    return isPackage ? WithoutField(kept, ZipField::UnixOwner) : kept;
}

// What the new central header of an old entry says. Some programs, as those of cloud disks, give every header a ZIP64
// field. It goes where the numbers are short, and it may have been the only one.
ZipRecord keptRecord(const ZipEntry& entry, std::string_view old) {
    ZipRecord record = ZipRecordOf(entry, old);
    if (!entry.extra.empty()) AddUnicodeName(record.centralExtra, record);
    return record;
}

// Android maps stored entries straight from the file: numbers stand at multiples of 4 bytes, programs at those of a
// page. Data that began so keep their place, by a field of the length that is missing.
std::string alignedExtra(std::string_view extra, uint64_t extraAt, uint64_t oldDataAt) {
    constexpr uint64_t smallestField = 6;
    // Former padding is taken out first, otherwise it would pile up with each rewriting.
    std::string kept = WithoutField(WithoutField(extra, ZipField::Padding), ZipField::Alignment);
    // From the largest step down, so the strictest one that the old place met is kept: 8192 is no
    // multiple of 16384 but one of 4096.
    for (const uint64_t step : {16384, 4096, 4}) {
        if (oldDataAt % step != 0) continue;
        uint64_t missing = (step - (extraAt + kept.size()) % step) % step;
        // The smallest field has 6 bytes: number, length and step. With extraAt 1001, nothing kept
        // and step 4, 3 bytes are missing, which becomes 7; the field gets one zero, and the data
        // begin at 1008.
        if (missing == 0) break;
        while (missing < smallestField) missing += step;
        ByteWriter field;
        field.u16(ZipField::Alignment).u16(static_cast<uint16_t>(missing - 4)).u16(static_cast<uint16_t>(step));
        kept += field.text(std::string(missing - smallestField, '\0')).bytes;
        break;
    }
    return kept;
}

}  // namespace

NewZip::NewZip(EngineRun& run)
    : m_run(run),
      m_file(run, [this] { m_directory.close(); }),
      m_isPackage(IsWindowsPackageExt(run.command.archive)),
      m_isAligned(FoldCase(run.command.archive).ends_with(".apk")) {}

bool NewZip::open() {
    m_exists = m_run.hasArchive();
    // A missing or empty archive is no error; there are just no old entries.
    return !m_exists || m_run.file().isEmpty || readOld();
}

bool NewZip::openWithAnyPrefix(const std::string& path) {
    std::error_code reason;
    // `reason` is meant for a file that cannot be opened. Other failures leave it empty, and the
    // message then depends on how far reading came.
    const bool isRead = m_directory.open(path, reason) && m_directory.read([&] { return m_run.cancelled(); });
    m_exists = isRead && m_directory.volumes() == 1 && placeEntries();
    if (!m_exists && !m_run.cancelled())
        m_run.failed(path, reason ? SystemErrorText(reason)
                                  : GetText(isRead ? Str::HeaderPartlyBroken : Str::NotRecognisedAsArchive));
    return m_exists;
}

bool NewZip::begin() {
    if (!m_file.open()) return false;
    if (!m_directory.hasDirectory()) return true;
    // What stands before the first entry is our own self-extractor's program. It stays also when it has no entries.
    const auto first = std::ranges::min_element(m_places, {}, &Place::headerAt);
    return m_file.copy(m_directory.file(), 0, first == m_places.end() ? m_directory.dataEnd() : first->headerAt);
}

bool NewZip::readOld() {
    const std::string& path = m_run.command.archive;
    if (m_run.file().container == ArcFile::SelfExtractor && !ReadSfxBlock(m_run.file())) {
        m_run.failed(path, GetText(Str::OnlyOwnSelfExtractorsEditable));
        return false;
    }
    if (!OpenZip(m_run, m_directory)) return false;
    const bool isSplit = m_directory.volumes() > 1;
    // A split archive skips these tests and gets its own message below. placeEntries() must run
    // before m_places is used.
    if (!isSplit && (!placeEntries() || CheckZipHeaders(m_directory) != ZipHeaderError::Sound)) {
        m_run.failed(path, GetText(Str::HeaderPartlyBroken));
        return false;
    }
    const auto first = std::ranges::min_element(m_places, {}, &Place::headerAt);
    // Self-extractors may have their program in front. Elsewhere more than four bytes before the
    // first entry refuse the change.
    const bool hasForeignPrefix = first != m_places.end() && first->headerAt > largestPrefixByOthers &&
                                  m_run.file().container != ArcFile::SelfExtractor;
    if (isSplit || hasForeignPrefix) {
        m_run.failed(path, isSplit ? "分割された書庫は変更できません。"
                                   : "書庫の前に別のデータ (結合された別の書庫など) があります。変更すると"
                                     "失われるため、この書庫は変更できません。");
        return false;
    }
    // Measuring unpacks data, so it is done just for archives whose directory has sizes that were
    // cut.
    return !m_directory.sizesAreCut() || measureEntries();
}

// The new headers of a long archive have room for whole sizes, and what they say then is taken at its word.
bool NewZip::measureEntries() {
    ZipReader reader(m_directory, [this] { return m_run.cancelled(); });
    for (uint32_t index = 0; index < oldCount() && !m_run.cancelled(); ++index) {
        const ZipEntry entry = oldEntry(index);
        if (!ZipReader::mayBeLonger(entry)) continue;
        const auto goOn = [](std::string_view) { return true; };
        // Unpacks the entry and throws the bytes away, for their number alone. A result other than
        // Good leaves the size from the directory.
        const ZipState state = reader.stream(entry, m_places[index].end, goOn, WorkerCount());
        if (state == ZipState::Good) m_sizes[index] = reader.sizeRead();
    }
    return !m_run.cancelled();
}

// An entry reaches to the next one's header. False when they overlap: none of them could be dropped without harm.
bool NewZip::placeEntries() {
    std::string_view rest = m_directory.headers();
    std::vector<uint64_t> lengths;
    ZipEntry entry;
    while (true) {
        // Noted before next() moves `rest` on, as it is the start of this record.
        const uint64_t recordAt = m_directory.headers().size() - rest.size();
        if (!m_directory.next(rest, entry)) break;
        m_places.push_back({entry.headerAt, 0, recordAt});
        // The least room an entry needs. The local extra field may differ from the central one and
        // is not counted.
        lengths.push_back(ZipLocalSize + entry.rawName.size() + entry.packedSize);
    }
    std::vector<uint32_t> order(m_places.size());
    std::iota(order.begin(), order.end(), 0);
    const auto at = [&](uint32_t index) { return m_places[index].headerAt; };
    // Stable, so equal places keep the directory's order.
    if (!std::ranges::is_sorted(order, {}, at)) std::ranges::stable_sort(order, {}, at);
    // Goes from the last header back. With data ending at 1000 and headers at 0 and 400, the
    // second entry ends at 1000 and the first at 400, so anything between two entries belongs to
    // the former.
    uint64_t next = m_directory.dataEnd();
    for (size_t i = order.size(); i-- > 0;) {
        Place& place = m_places[order[i]];
        place.end = next;
        // The first test keeps the subtraction from wrapping around. In the example a first entry
        // that needs 500 bytes overlaps the second and fails.
        if (place.headerAt > next || lengths[order[i]] > next - place.headerAt) return false;
        next = place.headerAt;
    }
    return m_directory.complete(m_places.size());
}

ZipEntry NewZip::oldEntry(uint32_t index) const {
    ZipEntry entry;
    std::string_view record = oldRecord(index);
    m_directory.next(record, entry);
    // A measured size replaces the one that the directory had cut.
    if (const auto measured = m_sizes.find(index); measured != m_sizes.end()) entry.size = measured->second;
    return entry;
}

void NewZip::takeNewest(const ZipEntry& entry) {
    uint8_t kind = 0;
    m_newest = std::max(m_newest, m_times.written(entry, kind));
}

void NewZip::rename(uint32_t index, const std::string& path) {
    // Paths come without the slash at the end that marks a folder in ZIP, so it is put back. The
    // name takes effect when keep(index) runs.
    m_names[index] = path + (oldEntry(index).isFolder() ? "/" : "");
}

void NewZip::alignLike(uint32_t index, ZipRecord& record) const {
    LocalHeader old;
    if (!m_isAligned || !readLocal(index, old)) return;
    // Counts on the record's place and name being final, since both decide where the extra field
    // begins.
    record.localExtra =
        alignedExtra(record.localExtra, record.headerAt + ZipLocalSize + record.name.size(), old.dataAt);
}

bool NewZip::keep(uint32_t index) {
    if (const auto name = m_names.find(index); name != m_names.end()) return keep(index, {.name = name->second});
    // Packages may need fields removed and aligned archives need new padding, so neither can have
    // its header copied unread.
    if (m_isPackage || m_isAligned) return keep(index, {});
    const Place& place = m_places[index];
    const uint64_t headerAt = m_file.position();
    // Copies up to the next entry's header, which takes along the local header, the data and a
    // descriptor behind them.
    if (!m_file.copy(m_directory.file(), place.headerAt, place.end)) return false;
    ++m_entries;

    const std::string_view old = oldRecord(index);
    uint32_t oldPlace = 0;
    memcpy(&oldPlace, old.data() + headerPlaceAt, sizeof oldPlace);
    // UINT32_MAX here means that the real place is in a ZIP64 field, which patching would not
    // reach. New places that do not fit, measured sizes and "-stl", which needs the times, also
    // call for a newly made record.
    if (oldPlace == UINT32_MAX || headerAt >= UINT32_MAX || m_sizes.contains(index) || m_run.has("-stl")) {
        const ZipEntry entry = oldEntry(index);
        takeNewest(entry);
        ZipRecord record = keptRecord(entry, old);
        record.headerAt = headerAt;
        AppendCentralHeader(m_records, record);
    } else {
        const size_t begin = m_records.size();
        m_records += old.substr(0, ZipCentralLength(old));
        // All else in the old header stays byte for byte.
        patch(m_records, begin + headerPlaceAt, static_cast<uint32_t>(headerAt));
    }
    return true;
}

bool NewZip::readLocal(uint32_t index, LocalHeader& header) const {
    const uint64_t headerAt = m_places[index].headerAt;
    header.fixed.resize(ZipLocalSize);
    if (!ReadAt(m_directory.file(), headerAt, header.fixed.data(), ZipLocalSize)) return false;
    // The lengths must come from the local header itself, because its extra field may differ from
    // the one in the directory.
    ByteReader lengths(std::string_view(header.fixed).substr(lengthsAt));
    header.name.resize(lengths.u16());
    header.extra.resize(lengths.u16());
    const uint64_t extraAt = headerAt + ZipLocalSize + header.name.size();
    header.dataAt = extraAt + header.extra.size();
    return ReadAt(m_directory.file(), headerAt + ZipLocalSize, header.name.data(), header.name.size()) &&
           ReadAt(m_directory.file(), extraAt, header.extra.data(), header.extra.size());
}

bool NewZip::keep(uint32_t index, const ZipHeaderChange& change) {
    const ZipEntry entry = oldEntry(index);
    ZipRecord record = keptRecord(entry, oldRecord(index));
    // Taken before anything is written, as this is where the local header will stand.
    record.headerAt = m_file.position();

    LocalHeader header;
    if (!readLocal(index, header)) {
        m_run.abort(m_run.command.archive, GetText(Str::ArchiveIsBroken));
        return false;
    }
    std::string& local = header.fixed;
    uint16_t flags = 0;
    // The local flags are read and patched on their own, since they may differ from those in the
    // directory.
    memcpy(&flags, local.data() + flagsAt, sizeof flags);
    if (change.name) record.name = *change.name;
    const bool isMarked = change.name && !IsAscii(record.name) && IsValidUtf8(record.name);
    if (isMarked) {
        // The UTF-8 flag covers the comment as well, so a comment in an older encoding is
        // converted along with the name.
        if (!(record.flags & ZipFlagUtf8))
            record.comment = m_directory.names().comment(record.comment).substr(0, UINT16_MAX);
        record.flags |= ZipFlagUtf8;
        flags |= ZipFlagUtf8;
    }
    if (change.external) record.external = *change.external;
    std::string localExtra = changedExtra(header.extra, change, m_isPackage);
    record.centralExtra = changedExtra(record.centralExtra, change, m_isPackage);
    if (change.written || change.created) {
        uint8_t kind = 0;
        // When just the creation time changes, the old write time is used again, because
        // changedExtra() has removed the fields that held it.
        const FileTime written = change.written.value_or(m_times.written(entry, kind));
        // The traditional encryption proves its password by this time.
        const bool timeIsCheck = entry.encrypted() && entry.algorithm == 0 && (flags & ZipFlagDescriptor);
        // If the DOS time must stay, the new time still goes into the extra fields.
        if (!timeIsCheck && change.written) record.dosTime = ToDosTime(written);
        // Where other fields leave no room, the DOS time has to do.
        constexpr size_t most = UINT16_MAX - longNumbers;
        const std::string own = ZipUnixTime(written);
        const std::string all = own + ZipWindowsTimes(written, NoTime, change.created.value_or(entry.created));
        const bool isKind = record.name == ZipKindEntry;
        // The local header gets the short Unix time alone; the Windows times go to the central
        // one.
        if (!m_isPackage && !isKind && localExtra.size() + own.size() <= most) localExtra += own;
        if (!m_isPackage && record.centralExtra.size() + all.size() <= most) record.centralExtra += all;
    }
    if (isMarked && !m_isPackage) {
        AddUnicodeName(localExtra, record);
        AddUnicodeName(record.centralExtra, record);
    }
    // Comes after all other changes to name and extra field, as their lengths move the data.
    if (m_isAligned && record.method == 0)
        localExtra = alignedExtra(localExtra, record.headerAt + ZipLocalSize + record.name.size(), header.dataAt);
    // CRC and sizes in the fixed part stay untouched, because the packed data are copied as they
    // are.
    patch(local, flagsAt, flags);
    patch(local, timeAt, record.dosTime);
    patch(local, lengthsAt, static_cast<uint16_t>(record.name.size()));
    patch(local, lengthsAt + 2, static_cast<uint16_t>(localExtra.size()));
    if (!m_file.write(local + record.name + localExtra)) return false;
    add(record);
    return m_file.copy(m_directory.file(), header.dataAt, m_places[index].end);
}

void NewZip::add(const ZipRecord& record) {
    ++m_entries;
    const size_t begin = m_records.size();
    AppendCentralHeader(m_records, record);
    if (!m_run.has("-stl")) return;
    // Parses the header just appended, so new entries and changed ones give their time in the same
    // way.
    std::string_view added = std::string_view(m_records).substr(begin);
    ZipEntry entry;
    if (ParseCentralHeader(added, entry)) takeNewest(entry);
}

// Only what was made as a package stays one: its entries have the version of ZIP64, and their sizes follow the data.
ZipPackage NewZip::package() const {
    // The first of the new central headers stands for all of them. Two entries or fewer do not
    // make a package.
    std::string_view rest = m_records;
    ZipEntry first;
    const bool isMade = m_entries > 2 && ParseCentralHeader(rest, first) && first.neededBy == Zip64Version &&
                        (first.flags & ZipFlagDescriptor);
    return isMade ? ZipPackageOf(m_run.command.archive) : ZipPackage::None;
}

int NewZip::commit() {
    // With "-stl" an archive that has lost all its entries is removed instead of being written
    // empty.
    if (m_exists && m_entries == 0 && m_run.has("-stl")) return m_file.removeOld();
    if (m_run.file().container == ArcFile::SelfExtractor && !m_file.clearSignature()) return m_run.outcome();
    // Both must be taken before AppendEndRecords adds to the same string, or the directory's size
    // would include the end records.
    const uint64_t directoryAt = m_file.position(), directorySize = m_records.size();
    AppendEndRecords(m_records, m_entries, directoryAt, directorySize, m_comment.value_or(m_directory.comment()),
                     package());
    if (!m_file.write(m_records)) return m_run.outcome();
    // What somebody put behind the archive stays there. Behind a program that is its signature, which counts no longer.
    const bool hasMore = m_directory.hasDirectory() && m_run.file().container != ArcFile::SelfExtractor;
    if (hasMore && !m_file.copy(m_directory.file(), m_directory.end(), m_directory.fileSize())) return m_run.outcome();
    return m_file.commit(m_newest);
}

OldEntries ZipOldEntries(const NewZip& zip) {
    OldEntries old;
    ZipNames names;
    old.paths.reserve(zip.oldCount());
    for (uint32_t index = 0; index < zip.oldCount(); ++index) {
        const ZipEntry entry = zip.oldEntry(index);
        std::string& path = old.paths.emplace_back(names.path(entry));
        while (path.ends_with('/')) path.pop_back();
        if (entry.hasUnmarkedName()) old.unmarked.emplace_back(index, entry.rawName);
    }
    old.hidesMacCompanions = names.isLeftOut("__MACOSX/");
    old.takesStoredNames = true;
    // Refers to `zip`, which must outlive the result. The times are shared, so copies of this
    // function use the same object.
    old.facts = [&zip, times = std::make_shared<ZipTimes>()](uint32_t index) {
        return ZipFacts(zip.oldEntry(index), *times);
    };
    return old;
}
