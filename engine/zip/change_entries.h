#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/zip/new_archive.h"

// The letters that change an archive without packing anything: n, A, U and c. The answer is an ArcResult code.
int RenameZipEntries(EngineRun& run);
int ChangeZipEntries(EngineRun& run);
int ConvertZipNames(EngineRun& run);
int EditZipComment(EngineRun& run);

// The paths of all old entries, a folder's with "/" at its end.
std::vector<std::string> ZipPathsOf(const NewZip& zip);

// What becomes of an old entry.
struct ZipFate {
    bool dropped = false;
    std::optional<ZipHeaderChange> change;
};
int WriteZipAnew(EngineRun& run, NewZip& zip, const std::vector<ZipFate>& fates);
