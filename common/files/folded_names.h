#pragma once

#include <filesystem>

#include "common/files/disk_names.h"

// Whether "A" and "a" are one name in the folder. Windows' disks are not the only such ones: phones and shares of a Mac
// do it, and folders of ext4 that were made for games.
bool FoldsCase(const std::filesystem::path& folder);

// DiskRulesOf for a folder that is there and is about to be written to. It also finds a disk of Windows that only its
// server knows, as that of a NAS behind SSHFS, a phone's, or one that a virtual machine shares with its host.
DiskRules TriedDiskRules(const std::filesystem::path& folder);
