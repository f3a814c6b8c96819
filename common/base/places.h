#pragma once

#include <filesystem>

// The user's folders, and ours (made when missing, for the user alone).
enum class UserPlace { Home, Desktop, Documents, Pictures, Downloads, Data, Config, Cache, Runtime };
std::filesystem::path UserFolder(UserPlace which);

// The folder of the running program; in a library that a foreign program loaded, the library's own folder.
std::filesystem::path GetProgramFolder();
