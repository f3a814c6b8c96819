#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "common/desktop/install_record.h"

// What could not be done: a sentence for the user, and the file and reason where there are any.
struct Trouble {
    std::string text;
    std::filesystem::path path;
    std::error_code reason;
};
using Outcome = std::optional<Trouble>;

struct PlannedFile {
    enum Kind { Plain, Executable, Link };
    std::filesystem::path path;
    std::string bytes;  // of a link its target
    Kind kind = Plain;
};

// Makes the planned files and removes the recorded ones that are planned no longer. A file that the user edited, or
// that was there before, is not overwritten. Goes on after a failure and gives the first.
Outcome SyncDesktopFiles(const std::vector<PlannedFile>& plan, InstallRecord& record);

Outcome SaveRecord(const InstallRecord& record);

// Enters the folder and those above it into the record as far as they are still to be made.
void NoteMissingFolders(const std::filesystem::path& folder, InstallRecord& record);
// Removes those recorded folders that are empty.
void RemoveEmptyFolders(InstallRecord& record);

// Also what a killed run left beside it. A missing file is no failure.
Outcome RemoveInstalledFile(const std::filesystem::path& path);

// Empty for a file that is missing or cannot be read.
std::string ContentsOf(const std::filesystem::path& file);
