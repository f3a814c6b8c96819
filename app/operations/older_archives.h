#pragma once

#include <optional>
#include <vector>

#include "app/archiver/tab.h"

class CKAVORODoc;
struct ArcOperation;

// As when the user has made a version for others and goes on with his own text: what the new archive is not to get may
// belong into an older one. Gives his answer about that; a No means that nothing is left to ask, and Ignore that not
// all could be stored there, as he knows. Nothing: no older one is a place for the edits either.
std::optional<int> AskAboutOlder(const CKAVORODoc& document, const TabData& tab, std::vector<OpenedItem*> edited,
                                 ArcOperation& operation);
