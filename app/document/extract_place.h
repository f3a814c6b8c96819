#pragma once

#include <string>
#include <vector>

#include "common/archives/command.h"

class ArcEntryMap;
struct ArcFile;
struct TabData;

// What a command takes out of an archive: `names` as the archive has them, of which `baseFolder` disappears in front,
// so that a folder arrives under its own name. No names: everything.
struct ArcSelection {
    std::vector<ArcName> names;
    std::string baseFolder;
    bool isAll() const { return names.empty(); }
};
ArcSelection MakeExtractList(const ArcEntryMap& entries, const std::vector<uint32_t>& selected);

// The folder here that stands for the shown one of a site; empty where the site's settings name none.
std::string LocalFolderOfSite(const TabData& tab);

// Where an archive goes when the user names no folder: beside it or into the usual one, as the settings say.
std::string DefaultExtractFolder(const TabData& tab);

// Whether that can be a destination: absolute, without a way up in it.
bool IsExtractFolder(const std::string& folder);

// On top of the folders offered next time.
void RememberExtractFolder(const std::string& folder);
