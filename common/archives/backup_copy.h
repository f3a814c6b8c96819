#pragma once

#include <string>
#include <system_error>

#include "common/base/descriptor.h"
#include "common/files/move_file.h"

// To be called right before a changed archive takes the old one's place, or the old one goes: no other run may cost the
// user his last backup. With Option/Backup 1 and a name that matches Folders/BackupFilter the old archive is copied to
// the backup folder as its name and ".bak"; one of the same name from another folder gets a number, and so does one
// whose last backup a window shows. What came out of another archive, or is not saved yet, has no backup of its own.
// False: that failed. The user has to hear of it, and the change goes on.
bool MakeBackupCopy(const std::string& archive, std::error_code& reason, const CopyWatcher& watcher = {});
inline constexpr const char* NoBackupText = "書庫のバックアップを作成できませんでした。";
// Of a command: the archive has its backup already, from before an earlier command of the same operation.
inline constexpr const char* BackedUpSwitch = "--backed-up";

// Where that copy goes. Empty: this archive has none.
std::string BackupPlaceOf(const std::string& archive);

// The archive of which a file in the backup folder is the copy. Empty for others, and on disks without attributes.
std::string ArchiveOfBackup(const std::string& file);

// For a window that shows the file: who takes entries back from a backup, one after the other, changes its archive each
// time, and the first change would replace the only copy of the rest. It stays until the descriptor is closed. None for
// a file that is no backup.
Descriptor KeepShownBackup(const std::string& file);
