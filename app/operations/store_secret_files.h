#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "app/operations/store_files.h"

class ArcEntryMap;

// Entries of an archive that is encrypted in part, on their way into one that has no password yet. What everybody could
// read needs none there either: it may be the user's own, and the rest somebody else's.

// The entries were taken out, each to the place in `files` that stands where its name does in `names`. Gives the paths
// of the files among them and below them that need no password in the archive; none when it is not sure which.
std::unordered_set<std::string> ReadableFiles(const ArcEntryMap& entries, const std::vector<ArcName>& names,
                                              const std::vector<std::string>& files);

// StoreFiles, with a password as the operation says, for all but those that are `readable`. An archive that hides its
// names has no readable ones.
StoredFiles StoreSecretFiles(const ArcFile& archive, const std::vector<std::string>& files,
                             const std::unordered_set<std::string>& readable, const std::string& folder,
                             ArcOperation& operation, const EntryNames& entryNames = {});
