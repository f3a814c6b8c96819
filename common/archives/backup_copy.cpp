/*
 * Chooses where the backup of an archive goes, copies it there and notes which archive it belongs
 * to. That note lets the next backup replace the earlier one of the same archive, while copies of
 * others make it take another name. A lock file for each backup tells whether it is being shown,
 * and a shown backup is not chosen for replacement. The note is an attribute of the backup or,
 * where that fails, a file in the data folder.
 */
#include "common/archives/backup_copy.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/xattr.h>

#include <cerrno>
#include <climits>
#include <filesystem>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/file_attribute.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/files/move_file.h"
#include "common/files/safe_file.h"
#include "common/files/whole_file.h"
#include "common/files/work_folders.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* backupEnding = ".bak";
constexpr const char* archiveAttribute = "user.kavoro.archive";  // of a backup: where its archive lies

// What a disk without attributes cannot keep stands in the data folder. Such disks seldom tell letter cases apart.
fs::path noteOf(const fs::path& backup) {
    return UserFolder(UserPlace::Data) / "backups" / Xxh64Text(FoldCase(backup.native()));
}

void noteArchive(const fs::path& backup, const std::string& archive) {
    const Descriptor file(open(backup.c_str(), O_RDONLY | O_CLOEXEC));
    // The attribute holds the full path; the file below holds just its hash, enough to compare but
    // not to find the archive again.
    if (SetFileAttribute(file.get(), archiveAttribute, archive)) return;
    std::error_code ignored;  // then the next backup gets a number
    MakeFolderTree(noteOf(backup).parent_path(), ignored);
    SafeFile note(noteOf(backup), ignored);
    if (note && note.write(Xxh64Text(archive), ignored)) note.commit(ignored, SafeFile::Replace, SafeFile::Later);
}

std::string notedArchive(const fs::path& backup) {
    char path[PATH_MAX];
    const ssize_t length = getxattr(backup.c_str(), archiveAttribute, path, sizeof path);
    return length > 0 ? std::string(path, static_cast<size_t>(length)) : std::string();
}

// Without a note it is a copy that the user has made himself.
bool isOfAnother(const fs::path& backup, const std::string& archive) {
    if (!IsThere(backup)) return false;
    // The attribute decides if there is one; the note file is asked only without it.
    if (const std::string noted = notedArchive(backup); !noted.empty()) return noted != archive;
    const std::string own = Xxh64Text(archive);
    std::error_code unknown;
    return ReadWholeFile(noteOf(backup), own.size(), unknown) != own;
}

// The backup itself cannot be locked: not every disk keeps locks.
fs::path lockOf(const fs::path& backup) {
    std::error_code reason;
    // A backup reached through a link and directly must give the same lock.
    const fs::path behindLinks = fs::weakly_canonical(backup, reason);
    return UserFolder(UserPlace::Runtime) / ("backup-" + Xxh64Text((reason ? backup : behindLinks).native()));
}

bool isShown(const fs::path& backup) {
    const Descriptor lock(open(lockOf(backup).c_str(), O_RDWR | O_CLOEXEC));
    // A shared lock held by a window makes this exclusive one fail with EWOULDBLOCK. If the lock
    // file does not exist, nobody shows the backup.
    return lock && flock(lock.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

}  // namespace

// Empty if no backup is wanted: turned off, no folder set, a name outside the filter, or an
// archive in one of the work folders below.
std::string BackupPlaceOf(const std::string& archive) {
    if (!GetProfileInt({"Option", "Backup"})) return {};
    const std::string name = fs::path(archive).filename(), filter = GetProfileString({"Folders", "BackupFilter"}),
                      folder = GetProfileString({"Folders", "Backup"});
    if (folder.empty() || (!filter.empty() && !MatchAnyPattern(name, filter))) return {};
    for (const char* unsaved : {"opened", "new", "convert"}) {
        if (LiesInWorkFolder(unsaved, archive)) return {};
    }
    const DiskRules rules = DiskRulesOf(folder);
    const auto backupOf = [&](const std::string& free) {
        return fs::path(folder) / SanitizeExtractPath(free + backupEnding, rules).value_or(free);
    };
    return backupOf(MakeUniqueName(name, [&](const std::string& free) {
        const fs::path backup = backupOf(free);
        // An earlier backup of this same archive does not count as taken, so its name is used
        // again.
        return isOfAnother(backup, archive) || isShown(backup);
    }));
}

std::string ArchiveOfBackup(const std::string& file) {
    const bool isBackup = file.ends_with(backupEnding) &&
                          fs::path(file).parent_path() / "" == fs::path(GetProfileString({"Folders", "Backup"})) / "";
    return isBackup ? notedArchive(file) : std::string();
}

bool MakeBackupCopy(const std::string& archive, std::error_code& reason, const CopyWatcher& watcher) {
    const fs::path backup = BackupPlaceOf(archive);
    // No backup wanted counts as success, so the caller can go on.
    if (backup.empty()) return true;
    // Its disk may have had a bad moment when that place was looked for.
    const bool replaces = IsThere(backup) && !isOfAnother(backup, archive);
    if (!MakeFolderTree(backup.parent_path(), reason) || !CopyFile(archive, backup, replaces, reason, watcher))
        return false;
    // Noted after the copy has succeeded; a failure to note does not fail the backup.
    noteArchive(backup, archive);
    return true;
}

Descriptor KeepShownBackup(const std::string& file) {
    if (!file.ends_with(backupEnding)) return {};
    Descriptor lock(open(lockOf(file).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    // Shared, so several windows can show the same backup. The lock lasts as long as the returned
    // descriptor stays open.
    if (lock) flock(lock.get(), LOCK_SH | LOCK_NB);
    return lock;
}
