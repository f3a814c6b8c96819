#pragma once

#include <vector>

#include "app/archiver/tab.h"
#include "app/operations/edit_questions.h"

class CKAVORODoc;
struct ArcOperation;

// What others have made beside the opened entries: a document saved in another format, a neighbour that a program
// wrote. `entry` is where that would lie in the archive. What lies beside an entry that has moved on to another archive
// belongs to that one.
std::vector<OpenedItem> MadeBeside(const CKAVORODoc& document, const TabData& tab);

// Of that, what the user has still to be asked about. Who comes back to the window is asked about each file once: its
// program may write it again and again. Before somebody else gets the archive he is asked again, unless he said No and
// the file was not saved since.
std::vector<OpenedItem> BesideToOffer(const CKAVORODoc& document, const TabData& tab, WriteBackWhen when);

// Asks whether to add that to the archive, if it takes anything; not again after a No, until it is saved once more.
// An entry of the same name is replaced if the user wants that, else the new file gets another name. False: the user
// cancelled, and what was to follow is off.
bool OfferMade(const CKAVORODoc& document, TabData& tab, std::vector<OpenedItem>& made, ArcOperation& operation);
