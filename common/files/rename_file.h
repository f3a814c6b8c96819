#pragma once

#include <filesystem>
#include <system_error>

// Gives the file or folder another name on its disk, and what stands there goes with one that `replaces`. Otherwise it
// stays, whoever made it (file_exists). `stayed` as for RenameOver.
bool RenameTo(const std::filesystem::path& from, const std::filesystem::path& to, bool replaces,
              std::error_code& reason, std::filesystem::path* stayed = nullptr);
