#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "common/base/last_error.h"
#include "common/files/disk_names.h"
#include "common/files/times.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/zone_shift.h"

// What an extraction does where something has an entry's name already.

namespace {

// A time that was set, as by an extraction, may be another zone's, too.
bool hasOwnTime(const struct stat& file) {
    return std::abs(file.st_ctim.tv_sec - file.st_mtim.tv_sec) <= 1;
}

// What a program has changed in its SQLite database lies beside it for long, and the file itself seems older.
bool isUsedSince(const OutputItem& item, const Descriptor& folder, const std::string& name) {
    struct stat journal {};
    return fstatat(folder.get(), (name + "-wal").c_str(), &journal, AT_SYMLINK_NOFOLLOW) == 0 && journal.st_size > 0 &&
           IsLater(WriteTimeOf(journal), item.writeTime, item.writeTime, item.timeKind);
}

// Where an archive keeps what links lead to, as ZIP does, its entry is as old as that, and not as the link.
FileTime timeFor(const OutputItem& item, const struct stat& there, const Descriptor& folder, const std::string& name) {
    struct stat target {};
    const bool leadsToFile = S_ISLNK(there.st_mode) && !S_ISLNK(item.mode) &&
                             fstatat(folder.get(), name.c_str(), &target, 0) == 0 && S_ISREG(target.st_mode);
    return leadsToFile ? std::max(WriteTimeOf(there), WriteTimeOf(target)) : WriteTimeOf(there);
}

}  // namespace

bool IsLater(FileTime first, FileTime second, FileTime stored, uint8_t timeKind) {
    constexpr FileTime oneSecond = 1'000'000'000;
    if (first == NoTime) return false;
    if (timeKind == TimeDos) return first - second > 2 * oneSecond;
    if (timeKind == TimeUnix && stored % oneSecond == 0) return first / oneSecond > second / oneSecond;
    return first / 100 > second / 100;
}

bool HasStoredTime(FileTime time, FileTime stored, uint8_t timeKind) {
    return stored != NoTime && !IsLater(time, stored, stored, timeKind) && !IsLater(stored, time, stored, timeKind);
}

bool IsTimeGivenBack(FileTime time, FileTime stored) {
    constexpr FileTime oneSecond = 1'000'000'000, lostDigits = 1'000;
    if (time == NoTime || stored == NoTime || time > stored) return false;
    return stored - time < (time % oneSecond == 0 ? oneSecond : lostDigits);
}

bool IsSinceArchive(FileTime time, const ArcFile& archive, FileTime stored) {
    const FileTime written = archive.stamp.writeTime;
    // Many programs can leave an archive the time that it had before a change. It is older than its entries then.
    return written != NoTime && time > written && stored - written <= WidestZoneShift &&
           GetProfileInt({"Option", "PreserveModifiedDate"}) == 0;
}

// Something has the name already. Gives another path and name when it is to be used. Who gives way to another entry of
// the archive without the user's word for it is named.
Extraction::Existing Extraction::judge(const OutputItem& item, const Folder& folder, std::string& path,
                                       std::string& name) {
    const std::lock_guard hold(m_question);
    struct stat there {};
    if (m_run.cancelled()) return Existing::Skip;
    if (fstatat(folder->get(), name.c_str(), &there, AT_SYMLINK_NOFOLLOW) != 0) {
        if (errno == ENOENT) return Existing::OtherName;  // gone: try again
        m_run.failed(item.path, SystemErrorText(lastError()));
        return Existing::Skip;
    }
    if (S_ISDIR(there.st_mode)) {
        m_run.failed(item.path, SystemErrorText(std::make_error_code(std::errc::is_a_directory)));
        return Existing::Skip;
    }
    if (isEarlierState(item, path)) {
        m_run.gaveWay(there.st_nlink == 1 ? static_cast<uint64_t>(there.st_size) : 0);
        return Existing::Replace;
    }
    const bool isOtherEntry = hasArrived(path), byRule = m_overwrite != Overwrite::Ask;
    const Existing decision = decide(item, folder, there, path, name);
    // An answer is for what the user was told of, not for what somebody has saved there meanwhile: judge that anew.
    struct stat now {};
    if (!byRule && decision == Existing::Replace &&
        fstatat(folder->get(), name.c_str(), &now, AT_SYMLINK_NOFOLLOW) == 0 &&
        !StampOf(now).hasContentsOf(StampOf(there)))
        return Existing::OtherName;
    if (m_run.cancelled() || decision == Existing::OtherName) return decision;
    if (!isOtherEntry && !hasLostRival(item, path, decision)) return decision;
    if (isOtherEntry && decision == Existing::Replace) {
        m_run.gaveWay(static_cast<uint64_t>(there.st_size));
        m_run.skipped();
    }
    if (byRule) m_run.failed(item.path, SameNameText);
    return decision;
}

Extraction::Existing Extraction::decide(const OutputItem& item, const Folder& folder, const struct stat& there,
                                        std::string& path, std::string& name) {
    const auto rename = [&](const std::string& wanted) {
        const auto isTaken = [&](const std::string& candidate) {
            struct stat other {};
            return fstatat(folder->get(), candidate.c_str(), &other, AT_SYMLINK_NOFOLLOW) == 0;
        };
        const std::string above = FolderOf(path);
        name = MakeUniqueName(wanted, isTaken, &m_lastNumbers[PathIn(above, wanted)]);
        path = PathIn(above, name);
        return Existing::OtherName;
    };
    const auto skip = [&] {
        m_run.skipped();
        const std::lock_guard hold(m_lock);
        const FileTime time = WriteTimeOf(there);
        const bool hasItsTime = HasStoredTime(time, item.writeTime, item.timeKind) ||
                                IsTimeGivenBack(time, item.writeTime) || hasRoundedTime(there, item);
        const bool isSame = S_ISREG(there.st_mode) && there.st_size == item.size && hasItsTime;
        (isSame ? m_kept : m_left).insert(path);
        m_written.leave(path, item.index, item.ownName());
        return Existing::Skip;
    };
    Overwrite rule = m_overwrite;
    if (isBeingRead(there)) return rule == Overwrite::Skip ? skip() : rename(name);
    if (rule == Overwrite::Ask) {
        const std::string place = std::filesystem::path(m_run.command.outputFolder) / path;
        const ZelborItem old{place.c_str(), static_cast<uint64_t>(there.st_size), WriteTimeOf(there)};
        const ZelborItem coming{item.path.c_str(), item.size < 0 ? 0 : static_cast<uint64_t>(item.size),
                                item.writeTime};
        std::string newName;
        switch (m_run.overwrite(old, coming, &newName)) {
            case ZelborYes:
                return Existing::Replace;
            case ZelborAll:
                rule = Overwrite::All;
                break;
            case ZelborNewer:
                rule = Overwrite::Newer;
                break;
            case ZelborRenameAll:
                rule = Overwrite::Rename;
                break;
            case ZelborRename: {
                const auto usable = SanitizeExtractPath(LastPart(newName), m_rules);
                if (!usable) return rename(name);
                name = *usable;  // when this is taken, too, the question comes again
                path = PathIn(FolderOf(path), name);
                return Existing::OtherName;
            }
            case ZelborCancel:
                return Existing::Skip;
            default:
                return skip();
        }
        m_overwrite = rule;
    }
    if (rule == Overwrite::All) return Existing::Replace;
    if (rule == Overwrite::Newer) {
        const FileTime old = timeFor(item, there, *folder, name);
        const bool isChangedQuietly = there.st_size > 0 && IsTimeGivenBack(old, item.writeTime);
        const bool isOlder =
            IsLater(item.writeTime, old, item.writeTime, item.timeKind) && !hasRoundedTime(there, item) &&
            !isChangedQuietly &&
            !(item.timeKind == TimeDos && hasOwnTime(there) && IsSinceArchive(old, m_run.file(), item.writeTime)) &&
            !isUsedSince(item, *folder, name);
        // A power cut leaves such files of those that were extracted up to half a minute before.
        const bool isEmptied = S_ISREG(there.st_mode) && there.st_size == 0 && item.size > 0 &&
                               HasStoredTime(WriteTimeOf(there), item.writeTime, item.timeKind);
        return isOlder || isEmptied ? Existing::Replace : skip();
    }
    if (rule == Overwrite::Rename) return rename(name);
    return skip();
}

// FAT keeps a time in steps of two seconds and exFAT in hundredths of one, both rounded down: a file there seems a
// little older than the entry that it came from, and would be written again each time.
bool Extraction::hasRoundedTime(const struct stat& there, const OutputItem& item) const {
    constexpr FileTime twoSeconds = 2'000'000'000, hundredth = 10'000'000;
    const FileTime step = m_hasLongPartNames ? hundredth : twoSeconds;  // exFAT, or FAT
    return m_keepsOrder && S_ISREG(there.st_mode) && there.st_size == item.size && item.writeTime != NoTime &&
           WriteTimeOf(there) == item.writeTime - item.writeTime % step;
}

// What the entries come from must outlast them, whatever they are called.
bool Extraction::isBeingRead(const struct stat& there) const {
    return std::ranges::find(m_archive, FileId(there.st_dev, there.st_ino)) != m_archive.end();
}

bool Extraction::hasArrived(const std::string& path, uint32_t before) {
    const std::lock_guard hold(m_lock);
    const WrittenFiles::File* file = m_written.find(path);
    return file && file->isThere && file->index <= before;
}

// Whether another entry for this place came before and left there what it found, so that one of the two is missing now:
// what it found may have been its own file from the last extraction.
bool Extraction::hasLostRival(const OutputItem& item, const std::string& path, Existing decision) {
    const std::lock_guard hold(m_lock);
    const WrittenFiles::File* first = m_written.find(path);
    if (!first || first->isThere || first->entry == 0 || first->index == item.index) return false;
    if (!m_written.isOf(*first, item.ownName())) return true;
    // Some archives have the same file twice, and neither is missing then.
    const bool areTwo = decision == Existing::Replace || (m_kept.contains(path) && m_left.contains(path));
    return m_meaning == SamePath::Rivals && areTwo;
}

// What stands there is what the same file was earlier in the archive.
bool Extraction::isEarlierState(const OutputItem& item, const std::string& path) {
    const std::lock_guard hold(m_lock);
    const WrittenFiles::File* file = m_meaning == SamePath::NewerState ? m_written.find(path) : nullptr;
    return file && file->isThere && m_written.isOf(*file, item.ownName());
}
