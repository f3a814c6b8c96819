#pragma once

#include <vector>

#include "common/archives/command.h"

class ArcEntryMap;
class QWidget;

// Entries that were named some time ago: when they were cut, dragged or found. Since then the archive may have changed.

// Gives the names the places that their entries have in this listing. Whoever only reads gets the newer version that
// has taken an entry's place, as long as there is no doubt which one that is. False: some are gone, and the user has
// been told.
enum class NamedFor { Reading, Changing };
bool FindEntriesAgain(QWidget* owner, const ArcEntryMap& entries, NamedFor use, std::vector<ArcName>& names);

// Each single entry that the names of this listing mean, so that what comes into a folder later is not among them.
std::vector<ArcName> EachEntryOf(const ArcEntryMap& entries, const std::vector<ArcName>& names);

// Those that are still there as they were.
std::vector<ArcName> StillThere(const ArcEntryMap& entries, const std::vector<ArcName>& names);
