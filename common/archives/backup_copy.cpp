#include "common/archives/backup_copy.h"

#include <filesystem>

#include "common/files/folders.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

bool MakeBackupCopy(const std::string& archive, std::error_code& reason, const CopyWatcher& watcher) {
    if (!GetProfileInt({"Option", "Backup"})) return true;
    const std::string name = fs::path(archive).filename(), filter = GetProfileString({"Folders", "BackupFilter"}),
                      folder = GetProfileString({"Folders", "Backup"});
    if (folder.empty() || (!filter.empty() && !MatchAnyPattern(name, filter))) return true;
    return MakeFolderTree(folder, reason) &&
           CopyFile(archive, fs::path(folder) / (name + ".bak"), true, reason, watcher);
}
