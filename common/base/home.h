#pragma once

#include <sys/stat.h>

#include <filesystem>
#include <optional>

// The user's home, and the folders there that all programs share.
std::filesystem::path HomeFolder();
// "XDG_DATA_HOME", ".local/share": what the variable names, or else the usual folder.
std::filesystem::path BaseFolder(const char* variable, const char* belowHome);
// Makes the folder for the user alone when it is missing, and so the one around it. Gives its path.
std::filesystem::path MakeOwnFolder(const std::filesystem::path& path);
// The user's home when root works with it, as after "sudo -E".
std::optional<struct stat> UsersHomeOfRoot();
