#include "common/archives/backup_copy.h"

#include <fcntl.h>
#include <sys/xattr.h>

#include <climits>
#include <filesystem>

#include "common/base/descriptor.h"
#include "common/files/disk_names.h"
#include "common/files/file_attribute.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* archiveAttribute = "user.kavoro.archive";  // of a backup: where its archive lies

// Where the disk keeps no attributes, nobody knows.
bool isOfAnother(const fs::path& backup, const std::string& archive) {
    char path[PATH_MAX];
    const ssize_t length = getxattr(backup.c_str(), archiveAttribute, path, sizeof path);
    return length > 0 && std::string_view(path, static_cast<size_t>(length)) != archive;
}

}  // namespace

bool MakeBackupCopy(const std::string& archive, std::error_code& reason, const CopyWatcher& watcher) {
    if (!GetProfileInt({"Option", "Backup"})) return true;
    const std::string name = fs::path(archive).filename(), filter = GetProfileString({"Folders", "BackupFilter"}),
                      folder = GetProfileString({"Folders", "Backup"});
    if (folder.empty() || (!filter.empty() && !MatchAnyPattern(name, filter))) return true;
    if (LiesInWorkFolder("opened", archive) || LiesInWorkFolder("new", archive)) return true;
    const auto backupOf = [&](const std::string& free) { return fs::path(folder) / (free + ".bak"); };
    const fs::path backup =
        backupOf(MakeUniqueName(name, [&](const std::string& free) { return isOfAnother(backupOf(free), archive); }));
    if (!MakeFolderTree(folder, reason) || !CopyFile(archive, backup, true, reason, watcher)) return false;
    SetFileAttribute(Descriptor(open(backup.c_str(), O_RDONLY | O_CLOEXEC)).get(), archiveAttribute, archive);
    return true;
}
