#pragma once

#include <sys/stat.h>

#include <filesystem>
#include <string>

// Locks, backups and half-saved files, which editors leave beside a file for themselves.
bool IsLeftByEditors(const std::string& name);

// The same, and what programs keep beside a file only as long as that lacks it: older states, copies and logs.
bool IsLeftBeside(const std::filesystem::path& file, const struct stat& status);
