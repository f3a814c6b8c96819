#pragma once

#include <filesystem>
#include <vector>

// What lies directly in a folder. `isAll` becomes false when the disk fails before it has told everything. Then nobody
// knows what else is there.
std::vector<std::filesystem::path> FoldersIn(const std::filesystem::path& folder, bool& isAll);
std::vector<std::filesystem::path> FoldersIn(const std::filesystem::path& folder);
std::vector<std::filesystem::path> FilesIn(const std::filesystem::path& folder, bool& isAll);  // without empty ones
