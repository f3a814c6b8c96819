#pragma once

#include <filesystem>

// The user's folders, and ours (made when missing, for the user alone).
enum class UserPlace { Home, Desktop, Documents, Pictures, Downloads, Data, Config, Cache, Runtime };
std::filesystem::path UserFolder(UserPlace which);

// The folder of the running program; in a library that a foreign program loaded, the library's own folder.
std::filesystem::path GetProgramFolder();

// Where the program was started: what a path means that somebody types without a folder.
std::filesystem::path StartFolder();
// Goes to "/", so that a window that stays open for days keeps no disk busy. StartFolder() stays what it was.
void LeaveStartFolder();
