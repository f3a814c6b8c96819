#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Libraries of other makers that the about box lists and the updater installs: one table for both.
struct OutsideLibrary {
    const char* name;     // as FindArcLibrary, version lines and InfoDLL64.txt know it: "TAR64.DLL"
    const char* file;     // "tar64.so"
    const char* prefix;   // of its functions GetVersion and GetSubVersion; null for the UnRAR library
    const char* section;  // of its settings
    const char* readme;
};
inline constexpr OutsideLibrary TarLibrary = {"TAR64.DLL", "tar64.so", "Tar", "Tar64", "TAR32_2.txt"};
inline constexpr OutsideLibrary UnrarLibrary = {"UnRAR64.dll", "libunrar.so", nullptr, "Unrar64", "WHATSNEW.TXT"};
inline constexpr OutsideLibrary SevenZipLibrary = {"7-ZIP64.DLL", "7-zip64.so", "SevenZip", "7-zip64", "7-zip32.txt"};

inline constexpr const OutsideLibrary* OutsideLibraries[] = {&TarLibrary, &UnrarLibrary, &SevenZipLibrary};

const OutsideLibrary* FindOutsideLibrary(std::string_view nameOrFile);  // null: not in the table

// What the installed one reports, "2.42" or "2.42.0.7"; empty when it reports none. Nothing when it cannot be loaded.
std::optional<std::string> OutsideLibraryVersion(const OutsideLibrary& library);

// Where the updater puts libraries unless the user wants them in the program's folder.
std::filesystem::path InstalledLibrariesFolder();
// Where a library's package is unpacked with its documents: below the setting ArcLibInstFolder64, else in Data.
std::filesystem::path LibraryPackageFolder(std::string_view file);

// Depth first and without regard to case; names that begin with "." are passed over, and links are not followed.
std::optional<std::filesystem::path> FindFileRecursive(const std::filesystem::path& folder, std::string_view pattern);
std::optional<std::filesystem::path> FindLibraryReadme(std::string_view file);  // in its package's folder
