#pragma once

#include <filesystem>

// The user's folders, and ours (made when missing, for the user alone).
enum class UserPlace { Home, Desktop, Documents, Pictures, Downloads, Data, Config, Cache, Runtime };
std::filesystem::path UserFolder(UserPlace which);

// The folder of the running program; in a library that a foreign program loaded, the library's own folder.
std::filesystem::path GetProgramFolder();

// Where the program was started: what a path means that somebody types without a folder.
std::filesystem::path StartFolder();
// Goes home, so that a window that stays open for days keeps no other disk busy. What it starts begins there, too, as
// from the desktop: some programs write where they begin. StartFolder() stays what it was.
void LeaveStartFolder();
