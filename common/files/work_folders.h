#pragma once

#include <chrono>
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

// An archive is closed whose entries lie opened in the folder. Only files that were lent to other programs stay, since
// these may save them later; what was saved before `since` has found its place.
void CloseOpenedFolder(const std::filesystem::path& folder, const std::vector<std::string>& lent,
                       std::chrono::system_clock::time_point since);

// Removes what lies in the work folders of runs that are gone, and what they left unfinished beside the user's files.
// What a user would miss is put into Data/rescued first: files in "opened" that were written after they were put there,
// archives in "new". Gives what was rescued; where nobody reads that, Unsaved::Stays leaves it for the next time.
// Opened files stay a day after the end of their archive. Whoever puts a file into "opened" gives it the write time
// stored with it, or it counts as written.
enum class Unsaved { IsRescued, Stays };
std::vector<std::filesystem::path> CleanTempWorkFolders(Unsaved unsaved = Unsaved::IsRescued);

// At the end of the program: of this run's folder only lent files stay.
void RemoveOwnWorkFolders();
