#include "engine/frontend/newer_state.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <ctime>
#include <optional>

#include "common/files/hash.h"
#include "common/settings/profile.h"
#include "engine/codecs/inflate.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/zone_shift.h"

namespace {

// Local time has one hour twice when summer time ends. An entry of that hour counts as one of the first: a file that
// changed in the second is then no longer taken for an older one.
FileTime earliestTimeOf(const ArcEntry& entry) {
    constexpr FileTime hour = 3600 * int64_t{1'000'000'000};
    const uint32_t dosTime = ToDosTime(entry.writeTime);
    const bool isFromSecond = entry.timeKind == TimeDos && entry.writeTime != NoTime && dosTime != FirstDosTime &&
                              ToDosTime(entry.writeTime - hour) == dosTime;
    return isFromSecond ? entry.writeTime - hour : entry.writeTime;
}

bool isSameTime(FileTime first, FileTime second) {
    constexpr FileTime finestStep = 100;  // of what archives keep
    return first / finestStep == second / finestStep;
}

bool isNewer(FileTime coming, const ArcEntry& there, const EngineRun& run) {
    const FileTime known = earliestTimeOf(there);
    if (known == NoTime || IsLater(coming, known, known, there.timeKind)) return true;
    const bool looksOlder = IsLater(there.writeTime, coming, coming, there.timeKind);
    // An archive that takes its newest entry's time takes the rounded one, too: that entry's file is always later.
    const bool mayTell = looksOlder ? there.timeKind == TimeDos : !run.has("-stl");
    return !isSameTime(coming, there.writeTime) && mayTell && IsSinceArchive(coming, run.file(), there.writeTime);
}

// Whether what has this name came there after that time: a copy keeps an older time of its contents. An entry from days
// ahead was stored while the clock was wrong, so everything has come since. Where the name is from there, too, it is
// the clock of today that is wrong.
bool hasComeSince(const NewItem& coming, FileTime time) {
    const FileTime latest = FromUnixTime(std::time(nullptr)) + WidestZoneShift;
    const auto isSince = [&](FileTime came) { return came > time || (time > latest && came <= latest); };
    if (isSince(coming.changeTime)) return true;
    // That may be the time of a link which is from the days of a wrong clock.
    struct statx status {};
    return statx(AT_FDCWD, coming.source.c_str(), 0, STATX_CTIME, &status) == 0 &&
           isSince(FromStatxTime(status.stx_ctime));
}

bool hasOtherSize(const NewItem& coming, const ArcEntry& there) {
    return coming.linkTarget.empty() && there.size >= 0 && coming.size != uint64_t(there.size);
}

bool isOlder(const NewItem& coming, const ArcEntry& there) {
    // Times that DOS cannot tell are all the same to it.
    return IsLater(earliestTimeOf(there), coming.writeTime, coming.writeTime, there.timeKind) &&
           (there.timeKind != TimeDos || ToDosTime(coming.writeTime) != ToDosTime(there.writeTime));
}

// Also an older file is another state of its entry.
bool isOther(const NewItem& coming, const ArcEntry& there) {
    return hasOtherSize(coming, there) || isOlder(coming, there);
}

// Whether a file may have that entry's time, rounded down: so do FAT, exFAT and old ext4 disks, and some programs that
// restore or change files.
bool isRounded(FileTime time, FileTime stored) {
    constexpr FileTime finestStep = 10'000'000, coarsestStep = 2'000'000'000;
    return IsTimeGivenBack(time, stored) || (time <= stored && time % finestStep == 0 && stored - time < coarsestStep);
}

// Whether a file looks like what a power cut leaves of one that was restored or copied up to half a minute before: it
// has its time already, but only the contents that the disk had by then, which are whole pages of memory, or none. The
// archive may be the only one that still has the whole file.
bool hasLostItsEnd(const NewItem& coming, const ArcEntry& there) {
    constexpr uint64_t pageSize = 4096;
    const bool hasItsTime = HasStoredTime(coming.writeTime, there.writeTime, there.timeKind) ||
                            isRounded(coming.writeTime, there.writeTime);
    return coming.linkTarget.empty() && there.size >= 0 && coming.size < static_cast<uint64_t>(there.size) &&
           coming.size % pageSize == 0 && hasItsTime;
}

// As a script after "chmod +x". That one cannot be run any more tells nothing: some disks keep no permissions.
bool canBeRunNow(const NewItem& coming, const ArcEntry& there) {
    constexpr uint32_t modeAt = 16;  // in the attributes
    const uint32_t mode = coming.attributes >> modeAt;
    return S_ISREG(mode) && S_ISREG(there.mode) && mode & ~there.mode & S_IXUSR;
}

bool hasCrc32(const ArcEntry& there, const EngineRun& run) {
    const ArchiveTypeCode type = run.file().type;
    return there.crc != 0 && (type == ArchiveTypeCode::Zip || type == ArchiveTypeCode::SevenZip);
}

// Nothing when the file cannot be read to its end.
std::optional<uint32_t> crc32Of(const NewItem& coming, EngineRun& run) {
    if (!coming.linkTarget.empty()) return Crc32(0, coming.linkTarget);
    run.start(0, 0);  // reading a large file takes minutes, in which the user must see that and be able to cancel
    run.item(coming.path);
    return Crc32Of(coming.source, [&run] { return run.cancelledLately(); });
}

// Encrypted containers and tag editors can leave a file its size and its time when they change it, and packages as
// those of npm give the files of all versions one time. Where something has touched the file since the writing of the
// archive began, its contents tell. Entries of another archive have only just come to the disk, which tells nothing:
// one of the same name and time may be another picture, as in albums from services that date all files 1980.
bool wasChangedInPlace(const NewItem& coming, const ArcEntry& there, FileTime archiveBegun, EngineRun& run) {
    const bool isTouched = coming.changeTime > archiveBegun && !run.has("-ol");
    // DOS times are too coarse to tell a file from its former version.
    const bool hasItsTime =
        isRounded(coming.writeTime, there.writeTime) ||
        (there.timeKind != TimeDos && HasStoredTime(coming.writeTime, there.writeTime, there.timeKind));
    if (!isTouched || (isOlder(coming, there) && !hasItsTime)) return false;
    if (hasOtherSize(coming, there)) return hasItsTime && !hasLostItsEnd(coming, there);
    if (canBeRunNow(coming, there)) return true;
    if (coming.size == 0) return false;
    if (!hasCrc32(there, run)) return coming.linkTarget.empty();
    return crc32Of(coming, run) != there.crc;
}

}  // namespace

bool IsNewerState(const NewItem& coming, const ArcEntry& there, FileTime archiveBegun, EngineRun& run) {
    return isNewer(coming.writeTime, there, run) || wasChangedInPlace(coming, there, archiveBegun, run);
}

bool IsSameState(const NewItem& coming, const ArcEntry& there, EngineRun& run) {
    const bool isLater = IsLater(coming.writeTime, there.writeTime, there.writeTime, there.timeKind);
    if (there.writeTime == NoTime || isLater || isOther(coming, there)) return false;
    if (S_ISLNK(there.mode) == coming.linkTarget.empty() || canBeRunNow(coming, there)) return false;
    if (coming.linkTarget.empty() && coming.size == 0) return true;
    return hasCrc32(there, run) && crc32Of(coming, run) == there.crc;
}

bool IsOlderState(const NewItem& coming, const ArcEntry& there) {
    if (hasOtherSize(coming, there)) return true;
    return isOlder(coming, there) && !isRounded(coming.writeTime, there.writeTime) &&
           !IsZoneShift(there.writeTime, coming.writeTime);
}

bool WasPutBack(const NewItem& coming, const ArcEntry& there) {
    return isOther(coming, there) && !hasLostItsEnd(coming, there) && hasComeSince(coming, there.writeTime);
}

FileTime ArchiveWritten(const EngineRun& run) {
    struct stat status {};
    const bool isSetBack = run.has("-stl") || GetProfileInt({"Option", "PreserveModifiedDate"}) != 0;
    if (!isSetBack || stat(run.file().path.c_str(), &status) != 0) return run.file().stamp.writeTime;
    return FromUnixTime(status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
}

FileTime ArchiveBegun(const EngineRun& run) {
    constexpr FileTime longestRun = 24 * 3600 * int64_t{1'000'000'000};
    const FileTime written = ArchiveWritten(run);
    struct statx status {};
    if (statx(AT_FDCWD, run.file().path.c_str(), 0, STATX_BTIME, &status) != 0) return written;
    const FileTime begun = BirthTimeOf(status);
    const bool isOfThisRun = begun != NoTime && begun < written && written - begun < longestRun;
    return isOfThisRun ? begun : written;
}
