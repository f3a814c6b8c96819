#pragma once

#include <filesystem>
#include <vector>

#include "installer/core/recorded_files.h"

// The files of the product that lie in that folder, relative to it. The main program comes last.
std::vector<std::filesystem::path> ProductFilesIn(const std::filesystem::path& folder);

// Copies them into the target folder and removes those of the former installation that are no longer part of it. All
// copies are made beside their targets before the first is renamed: a full disk leaves the former program as it was,
// and a running one is not disturbed. Nothing is copied from a folder onto itself.
Outcome InstallProductFiles(const std::filesystem::path& source, const std::filesystem::path& target,
                            InstallRecord& record);
