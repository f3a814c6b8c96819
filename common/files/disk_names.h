#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

// What a file system allows in names: Windows rules hold on FAT, exFAT, NTFS and Windows shares.
enum class DiskRules { Unix, Windows };
DiskRules DiskRulesOf(const std::filesystem::path& destination);  // also of a folder that is still to be made

// The one rule by which an entry's name becomes a name on disk: a relative path that never leads out, or nothing when
// no part is left. Engine and program both use it, so the program finds what the engine wrote.
std::optional<std::string> SanitizeExtractPath(std::string_view entryPath, DiskRules rules,
                                               bool backslashSeparates = false);
std::optional<std::string> SanitizeExtractPath(std::string_view entryPath, const std::filesystem::path& destination,
                                               bool backslashSeparates = false);

// Both together. The first part gives way when that is longer than a file name may be.
std::string NameWithEnding(const std::string& name, const std::string& ending);

// Unchanged when free, else the first free of "name (1).ext", "name (2).ext" ... Whoever creates the file does so
// exclusively and asks again when someone was faster.
std::string MakeUniqueName(const std::filesystem::path& folder, const std::string& name);
// The same for a caller who knows better what is in the way. One who needs many names for the same wanted one keeps the
// last number, and the row goes on behind it.
std::string MakeUniqueName(const std::string& name, const std::function<bool(const std::string& name)>& isTaken,
                           unsigned* lastNumber = nullptr);

// folder/name with the archive's name without extension: "data.tar.gz" gives "data". Without its number "data_01.zip"
// does, too.
std::string MakeArchiveFolderPath(const std::string& archive, const std::string& folder, bool withoutNumber = false);
// A folder for that name, which may be there. What is no folder keeps its name, and the folder gets a free one. What
// the disk does not take in names is replaced.
std::string MakeFolderPath(const std::filesystem::path& folder, const std::string& name);

// A file name without its extension, a ".tar" before that, and the numbering at its end.
std::string StripNameSuffix(const std::string& fileName);

// Only for names that the program makes up.
std::string TrimTrailingDotsAndSpaces(std::string_view name);

// By extension, in either case.
bool IsOfficeDocumentExt(std::string_view name);
bool IsWindowsPackageExt(std::string_view name);  // ".msix" and the like
