#pragma once

#include <string>
#include <vector>

#include "common/archives/command.h"

class CKAVORODoc;
class QWidget;
class SelectionStays;
struct TabData;

// False: one of them lies in that folder already, or would go into itself. The user has been told.
bool MayMoveInto(QWidget* owner, const std::vector<ArcName>& entries, const std::string& folder);

// Moves entries, which lie side by side, to another folder of their archive by new names alone; nothing is packed
// again. Asks before something there is replaced, and with `asks` whether to move at all. False: nothing was moved.
bool MoveEntries(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::vector<ArcName>& entries,
                 const std::string& folder, bool asks);

// Gives one entry another name in its folder, which has been found good (ValidateEntryName).
bool RenameEntry(CKAVORODoc& document, TabData& tab, const ArcName& entry, const std::string& name);

// After the next listing, what has arrived in the shown folder is selected there, or else the folder that took it. Of
// each name the last part counts. What the user has selected meanwhile stays selected.
void SelectArrived(TabData& tab, const std::string& folder, const std::vector<ArcName>& names,
                   const SelectionStays& selectionStays);
