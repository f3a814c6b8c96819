#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "common/archives/command.h"

inline bool IsPattern(std::string_view typedName) {
    return typedName.find_first_of("*?") != typedName.npos;
}

// What is there by a pattern, each part of which means names in one folder.
std::vector<std::string> MatchingSources(const std::string& baseFolder, const std::string& pattern);

// Whether what lies in a folder that a link leads to goes in, too: it does where the archive cannot hold the link.
enum class FolderLinks { Enter, Stay };
FolderLinks FolderLinksIn(ArchiveTypeCode type);  // as the settings say

// What names mean on disk when they are added: a Tree is itself and everything below it, a Pattern all Trees that
// match. Names are relative to the base folder or absolute. A name that is not there stays, so that its absence is
// told.
std::vector<ArcName> findSources(const std::string& baseFolder, const std::vector<ArcName>& typed, FolderLinks links);
