#pragma once

#include "app/archiver/tab.h"

class CKAVORODoc;
struct ArcOperation;

// Offers entries that were edited in other programs for putting back into the tab's archive, each state of a file once.
// What the user declines or what fails stays edited and is offered again when the archive is about to be closed; only a
// No there gives it up. False: the user cancelled, and what was to follow is off.
enum class WriteBackWhen { Returning, Closing };
bool WriteBackOpenedItems(TabData& tab, WriteBackWhen when, ArcOperation& operation);

// The same for the user who comes back to the window, refreshes it or leaves the tab; the list shows what came of it.
// Does nothing while an operation runs.
bool WriteBackOpenedItems(CKAVORODoc& document, TabData& tab);
