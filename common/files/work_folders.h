#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

// A new empty folder for the user alone, one for each purpose and each opened item: "opened", "clipboard", "drag",
// "stage", "new", "thumbs", "search", "decode", "setup", "convert", "sfx". Its maker removes it with RemoveFolderTree.
std::filesystem::path CreateTempWorkFolder(std::string_view purpose, std::error_code& reason);

// A file that does not exist yet, in a folder of its own.
std::filesystem::path GetUniqueTempPath(std::string_view purpose, const std::string& name, std::error_code& reason);

// Removes the work folders of runs that are gone. What a user would miss after a crash is moved to Data/rescued first:
// files in "opened" that were written after they were put there, archives in "new". Gives what was rescued. Whoever
// puts a file into "opened" gives it the write time stored with it, or it counts as written.
std::vector<std::filesystem::path> CleanTempWorkFolders();

// At the end of the program: this run's folder goes.
void RemoveOwnWorkFolders();
