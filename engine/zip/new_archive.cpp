#include "engine/zip/new_archive.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <numeric>

#include "common/archives/program_file.h"
#include "common/files/folders.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/codecs/bytes.h"
#include "engine/codecs/file_part.h"
#include "engine/zip/zip_handler.h"

namespace {

constexpr uint64_t copyPiece = 16 << 20;  // between two looks at the cancel flag
constexpr size_t flagsAt = 6, timeAt = 10, lengthsAt = 26, headerPlaceAt = 42;
constexpr size_t largestPrefixByOthers = 4;  // the mark of a set of volumes that became one file

template <typename Number>
void patch(std::string& bytes, size_t at, Number value) {
    memcpy(bytes.data() + at, &value, sizeof value);
}

std::string changedExtra(std::string_view extra, const ZipHeaderChange& change) {
    std::string kept = change.name ? WithoutField(extra, 0x7075) : std::string(extra);
    if (change.written || change.created) kept = WithoutField(WithoutField(kept, 0x5455), 0x000A);
    return kept;
}

}  // namespace

bool NewZip::fail(const std::error_code& reason) {
    run.abort(run.command.archive, SystemErrorText(reason));
    return false;
}

bool NewZip::open() {
    const std::string& path = run.command.archive;
    std::error_code reason;
    exists = IsThere(path);
    if (exists) {
        const Access access = CheckFileWritable(path, reason);
        if (access == Access::ReadOnly) {
            run.failed(path, FormatText(Str::ArchiveIsWriteProtected, path));
            return false;
        }
        if (access == Access::Unreadable) return fail(reason);
        struct stat status {};
        if (stat(path.c_str(), &status) == 0) oldTime = WriteTimeOf(status);
        if (!run.file().isEmpty && !readOld()) return false;
    }
    file.emplace(path, reason);
    if (!*file) return fail(reason);
    // What stands before the first entry is our own self-extractor's program.
    uint64_t begin = places.empty() ? 0 : UINT64_MAX;
    for (const Place& place : places) begin = std::min(begin, place.headerAt);
    return copy(0, begin);
}

bool NewZip::readOld() {
    const std::string& path = run.command.archive;
    if (run.file().container == ArcFile::SelfExtractor && !ReadSfxBlock(run.file())) {
        run.failed(path, GetText(Str::OnlyOwnSelfExtractorsEditable));
        return false;
    }
    if (!OpenZip(run, directory)) return false;
    uint16_t kind = 0;
    if (!placeEntries() || zipHandler.check(run.file(), kind) != 1) {
        run.failed(path, GetText(Str::HeaderPartlyBroken));
        return false;
    }
    const auto first = std::ranges::min_element(places, {}, &Place::headerAt);
    const bool hasForeignPrefix = first != places.end() && first->headerAt > largestPrefixByOthers &&
                                  run.file().container != ArcFile::SelfExtractor;
    if (directory.volumes() > 1 || hasForeignPrefix) {
        run.failed(path, FormatText(Str::ArchiveIsWriteProtected, path));
        return false;
    }
    return true;
}

// An entry reaches to the next one's header. False when they overlap: none of them could be dropped without harm.
bool NewZip::placeEntries() {
    std::string_view rest = directory.headers();
    std::vector<uint64_t> lengths;
    ZipEntry entry;
    while (true) {
        const uint64_t recordAt = directory.headers().size() - rest.size();
        if (!directory.next(rest, entry)) break;
        places.push_back({entry.headerAt, 0, recordAt});
        lengths.push_back(ZipLocalSize + entry.rawName.size() + entry.packedSize);
    }
    std::vector<uint32_t> order(places.size());
    std::iota(order.begin(), order.end(), 0);
    const auto at = [&](uint32_t index) { return places[index].headerAt; };
    if (!std::ranges::is_sorted(order, {}, at)) std::ranges::stable_sort(order, {}, at);
    uint64_t next = directory.dataEnd();
    for (size_t i = order.size(); i-- > 0;) {
        Place& place = places[order[i]];
        place.end = next;
        if (place.headerAt > next || lengths[order[i]] > next - place.headerAt) return false;
        next = place.headerAt;
    }
    return directory.complete(places.size());
}

ZipEntry NewZip::oldEntry(uint32_t index) const {
    ZipEntry entry;
    std::string_view record = oldRecord(index);
    directory.next(record, entry);
    return entry;
}

void NewZip::takeNewest(const ZipEntry& entry) {
    uint8_t kind = 0;
    newest = std::max(newest, times.written(entry, kind));
}

bool NewZip::keep(uint32_t index) {
    const Place& place = places[index];
    if (keptTo != place.headerAt || keptFrom == keptTo) {
        if (!flushKept()) return false;
        keptFrom = place.headerAt;
    }
    const uint64_t headerAt = at + place.headerAt - keptFrom;
    keptTo = place.end;
    ++entries;

    const std::string_view old = oldRecord(index);
    uint32_t oldPlace = 0;
    memcpy(&oldPlace, old.data() + headerPlaceAt, sizeof oldPlace);
    if (oldPlace == UINT32_MAX || headerAt >= UINT32_MAX || run.has("-stl")) {
        const ZipEntry entry = oldEntry(index);
        takeNewest(entry);
        ZipRecord record = ZipRecordOf(entry, old);
        record.headerAt = headerAt;
        AppendCentralHeader(records, record);
    } else {
        const size_t begin = records.size();
        records += old.substr(0, ZipCentralLength(old));
        patch(records, begin + headerPlaceAt, static_cast<uint32_t>(headerAt));
    }
    return true;
}

bool NewZip::readLocal(uint32_t index, LocalHeader& header) const {
    const uint64_t headerAt = places[index].headerAt;
    header.fixed.resize(ZipLocalSize);
    if (!ReadAt(directory.file(), headerAt, header.fixed.data(), ZipLocalSize)) return false;
    ByteReader lengths(std::string_view(header.fixed).substr(lengthsAt));
    header.name.resize(lengths.u16());
    header.extra.resize(lengths.u16());
    const uint64_t extraAt = headerAt + ZipLocalSize + header.name.size();
    header.dataAt = extraAt + header.extra.size();
    return ReadAt(directory.file(), headerAt + ZipLocalSize, header.name.data(), header.name.size()) &&
           ReadAt(directory.file(), extraAt, header.extra.data(), header.extra.size());
}

bool NewZip::keep(uint32_t index, const ZipHeaderChange& change) {
    if (!flushKept()) return false;
    const ZipEntry entry = oldEntry(index);
    ZipRecord record = ZipRecordOf(entry, oldRecord(index));
    record.headerAt = at;

    LocalHeader header;
    if (!readLocal(index, header)) return fail(std::make_error_code(std::errc::io_error));
    std::string& local = header.fixed;
    uint16_t flags = 0;
    memcpy(&flags, local.data() + flagsAt, sizeof flags);
    if (change.name) {
        record.name = *change.name;
        if (!IsAscii(record.name) && IsValidUtf8(record.name)) {
            if (!(record.flags & ZipFlagUtf8)) record.comment = ZipNames().text(record.comment);
            record.flags |= ZipFlagUtf8;
            flags |= ZipFlagUtf8;
        }
    }
    if (change.external) record.external = *change.external;
    std::string localExtra = changedExtra(header.extra, change);
    record.centralExtra = changedExtra(record.centralExtra, change);
    if (change.written || change.created) {
        uint8_t kind = 0;
        const FileTime written = change.written.value_or(times.written(entry, kind));
        // The traditional encryption proves its password by this time.
        const bool timeIsCheck = entry.encrypted() && entry.algorithm == 0 && (flags & ZipFlagDescriptor);
        if (!timeIsCheck && change.written) record.dosTime = ToDosTime(written);
        localExtra += ZipUnixTime(written);
        record.centralExtra +=
            ZipUnixTime(written) + ZipWindowsTimes(written, NoTime, change.created.value_or(entry.created));
    }
    patch(local, flagsAt, flags);
    patch(local, timeAt, record.dosTime);
    patch(local, lengthsAt, static_cast<uint16_t>(record.name.size()));
    patch(local, lengthsAt + 2, static_cast<uint16_t>(localExtra.size()));
    if (!write(local + record.name + localExtra)) return false;
    add(record);
    return copy(header.dataAt, places[index].end);
}

bool NewZip::flushKept() {
    const uint64_t from = keptFrom, to = keptTo;
    keptFrom = keptTo = 0;
    return copy(from, to);
}

bool NewZip::copy(uint64_t from, uint64_t to) {
    std::string room;
    while (from < to) {
        if (run.cancelled()) return false;
        const uint64_t wanted = std::min(to - from, copyPiece);
        auto offset = static_cast<off64_t>(from);
        ssize_t done =
            room.empty() ? copy_file_range(directory.file(), &offset, file->descriptor(), nullptr, wanted, 0) : -1;
        if (done <= 0) {  // some file systems cannot, and a full disk is told by the next write
            room.resize(wanted);
            std::error_code reason;
            if (!ReadAt(directory.file(), from, room.data(), room.size()))
                return fail(std::make_error_code(std::errc::io_error));
            if (!file->write(room, reason)) return fail(reason);
            done = static_cast<ssize_t>(wanted);
        }
        from += static_cast<uint64_t>(done);
        at += static_cast<uint64_t>(done);
        run.advance(static_cast<uint64_t>(done));
    }
    return true;
}

uint64_t NewZip::position() {
    return at + (keptTo - keptFrom);
}

bool NewZip::write(std::string_view bytes) {
    std::error_code reason;
    if (!flushKept()) return false;
    if (!file->write(bytes, reason)) return fail(reason);
    at += bytes.size();
    return true;
}

bool NewZip::writeAt(uint64_t place, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t done = pwrite(file->descriptor(), bytes.data(), bytes.size(), static_cast<off64_t>(place));
        if (done < 0 && errno == EINTR) continue;
        if (done < 0) return fail({errno, std::generic_category()});
        place += static_cast<uint64_t>(done);
        bytes.remove_prefix(static_cast<size_t>(done));
    }
    return true;
}

bool NewZip::cutBack(uint64_t position) {
    const auto place = static_cast<off_t>(position);
    if (ftruncate(file->descriptor(), place) != 0 || lseek(file->descriptor(), place, SEEK_SET) != place)
        return fail({errno, std::generic_category()});
    at = position;
    return true;
}

void NewZip::add(const ZipRecord& record) {
    ++entries;
    const size_t begin = records.size();
    AppendCentralHeader(records, record);
    if (!run.has("-stl")) return;
    std::string_view added = std::string_view(records).substr(begin);
    ZipEntry entry;
    if (ParseCentralHeader(added, entry)) takeNewest(entry);
}

bool NewZip::setTime() {
    const bool keepOld = exists && GetProfileInt("Option", "PreserveModifiedDate");
    const FileTime wanted = run.has("-stl") ? newest : keepOld ? oldTime : NoTime;
    if (wanted == NoTime) return true;
    const timespec both[2] = {ToTimespec(NoTime), ToTimespec(wanted)};
    return futimens(file->descriptor(), both) == 0 || fail({errno, std::generic_category()});
}

int NewZip::commit() {
    if (!flushKept() || run.cancelled()) return run.outcome();
    std::error_code reason;
    if (exists && entries == 0 && run.has("-stl")) {
        if (unlink(run.command.archive.c_str()) != 0)
            fail({errno, std::generic_category()});
        else
            run.archiveGone();
        return ArcDone;
    }
    const uint64_t directoryAt = at, directorySize = records.size();
    AppendEndRecords(records, entries, directoryAt, directorySize, comment.value_or(directory.comment()));
    if (!write(records) || !setTime()) return ArcFailed;
    // A new archive can be made again, an old one cannot.
    if (!file->commit(reason, exists ? SafeFile::Replace : SafeFile::Keep, exists ? SafeFile::ToDisk : SafeFile::Later))
        fail(reason);
    return ArcDone;
}
