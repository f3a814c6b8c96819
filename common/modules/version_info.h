#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The version texts written into a program or library.
struct VersionInfoStrings {
    std::string comments, companyName, fileDescription, fileVersion, legalCopyright;
};

// Read from the file, nothing is loaded. Of a Windows program the first language that has each text; of our own
// programs and libraries the block that the build writes into them.
std::optional<VersionInfoStrings> ReadVersionInfo(const std::filesystem::path& file);

// FileVersion as written, or its numbers with dots.
std::optional<std::string> GetFileVersionText(const std::filesystem::path& file, bool numbersOnly = false);

// Number by number, so 10.0 is newer than 9.0. Below 0, 0 or above 0.
int CompareVersions(std::string_view a, std::string_view b);

// The Windows programs that count as genuine only when signed (section WindowsApps).
std::vector<std::string> ListedWindowsApps();
