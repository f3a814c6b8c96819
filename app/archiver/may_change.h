#pragma once

#include <optional>
#include <string>

#include "common/archives/probe.h"

// Why the archive cannot be changed, in words; nothing when it can. A missing file can: it is a new archive.
std::optional<std::string> ReasonAgainstChange(const ArcFile& file);

// Whether the archive goes on in other files, so that the one file alone is no archive.
bool IsSplitArchive(const ArcFile& file);
