#pragma once

#include <filesystem>

// The user's folders, and ours (made when missing, for the user alone).
enum class UserPlace { Home, Desktop, Documents, Pictures, Downloads, Data, Config, Cache, Runtime };
std::filesystem::path UserFolder(UserPlace which);
// For root with a user's home, as after "sudo -E": GLib would make the trash that is missing there, and the folders
// around it, for root alone. The user could then neither throw anything away nor, without ~/.local, use his desktop.
void MakeUsersTrash();
// Afterwards: GLib notes for root alone where each thing was, and the user could not bring it back.
void GiveTrashNotesToUser();

// The folder of the running program; in a library that a foreign program loaded, the library's own folder.
std::filesystem::path GetProgramFolder();

// Where the program was started: what a path means that somebody types without a folder.
std::filesystem::path StartFolder();
// Goes home, so that a window that stays open for days keeps no other disk busy. What it starts begins there, too, as
// from the desktop: some programs write where they begin. StartFolder() stays what it was.
void LeaveStartFolder();
