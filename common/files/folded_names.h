#pragma once

#include <filesystem>

// Whether "A" and "a" are one name in the folder. Windows' disks are not the only such ones: phones and shares of a Mac
// do it, and folders of ext4 that were made for games.
bool FoldsCase(const std::filesystem::path& folder);
