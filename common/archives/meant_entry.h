#pragma once

#include <optional>
#include <vector>

#include "common/archives/command.h"

// The name of an entry as a listing of the archive in that state shows it.
ArcName NameOfEntry(std::string path, const ArcEntry& entry, const FileStamp& listed);

// Whether a listing said that this is a folder. Who types a name does not know: it may be a file.
bool IsListedFolder(const ArcName& name);

// Whether the entry can still be the one that was named: nobody has put other contents in its place. Its time counts
// only where no checksum is known, because a user may set it.
bool HoldsWhatWasNamed(const ArcName& name, const ArcEntry& entry);

// Which of the entries that have the name's path now, in archive order, is the one that was named; a name without a
// place means the first. Nothing: it has gone or was replaced, or several could be it and nobody can tell which. `now`
// is the state of the archive they are from.
std::optional<size_t> FindNamedEntry(const ArcName& name, const FileStamp& now, const std::vector<ArcEntry>& namesakes);
