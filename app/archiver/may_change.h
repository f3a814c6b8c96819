#pragma once

#include <optional>
#include <string>

#include "common/archives/probe.h"

struct TabData;

// Why the archive cannot be changed, in words; nothing when it can. A missing file can: it is a new archive.
std::optional<std::string> ReasonAgainstChange(const ArcFile& file);
// The same for an archive that is open: without its file it is no new one.
std::optional<std::string> ReasonAgainstChange(const TabData& tab);

// Whether the archive goes on in other files, so that the one file alone is no archive.
bool IsSplitArchive(const ArcFile& file);
