#pragma once

#include <string>
#include <vector>

#include "common/archives/command.h"
#include "engine/api/zelbor.h"

// Other hosts know the entries of a ZIP archive by the places of their headers.

struct ZipPlace {
    ArcEntryPlace place;
    bool hasStrongAes;
};
// In archive order; empty when the archive cannot be read.
std::vector<ZipPlace> ZipPlacesOf(const std::string& archive);

// The names that mean exactly these entries. A place where none stands gives a name that is not found.
std::vector<ArcName> ZipNamesAt(const std::string& archive, const std::vector<ArcEntryPlace>& places);
