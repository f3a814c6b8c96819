#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

// A new empty folder for the user alone, one for each purpose and each archive: "opened", "stage", "new", "thumbs",
// "search", "decode", "convert", "sfx", "upload". Nobody but this program knows what lies there, and its maker removes
// it with RemoveFolderTree. Three purposes are exceptions, because a user would miss what they hold: an archive in
// "new" that nobody has saved yet, and what other programs got or changed in "opened" and "copy", which hold
// LaidFolders alone. These go only by CloseOpenedFolder and CleanTempWorkFolders.
std::filesystem::path CreateTempWorkFolder(std::string_view purpose, std::error_code& reason);

// A file that does not exist yet, in a folder of its own.
std::filesystem::path GetUniqueTempPath(std::string_view purpose, const std::string& name, std::error_code& reason);

// Whether a file lies in a folder for that purpose, of whichever run.
bool LiesInWorkFolder(std::string_view purpose, const std::filesystem::path& file);
// Whether the folder itself is one, and whether it is one that holds LaidFolders.
bool IsWorkFolderFor(std::string_view purpose, const std::filesystem::path& folder);
bool HoldsLaidFolders(const std::filesystem::path& folder);

// Everything in such a folder that must not be deleted unseen.
std::vector<std::filesystem::path> WorkIn(const std::filesystem::path& folder);
// When an entry's folder has gone, an editor that still has the entry proposes the nearest one above as the place to
// save it. What lies there; `isAll` becomes false when the disk has not told everything.
std::vector<std::filesystem::path> SavedAbove(const std::filesystem::path& folder, bool& isAll);
