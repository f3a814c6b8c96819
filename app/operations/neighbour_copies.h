#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "app/operations/note_copies.h"

class CKAVORODoc;

// Scripts read the data that lie beside them. So entries that are opened together lie together in their present state,
// also when some of them were opened before.

// `copies` are those that the wanted entries have, empty where a new one is needed. So is one beside an older copy of
// another wanted entry, which others have replaced since, unless it holds the user's work.
void LeaveOldNeighbours(const CKAVORODoc& document, const std::vector<uint32_t>& wanted,
                        std::vector<std::string>& copies);

// The new copies, which have just been noted in `folder`, go where the known one lies, which its program may go on
// with. They stay if one of their places there was ever taken.
void JoinNeighbour(TabData& tab, const std::string& known, const std::string& folder, std::vector<PlacedCopy>& copies);
