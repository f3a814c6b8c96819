#pragma once

#include <cstdint>
#include <vector>

class CKAVORODoc;
class QWidget;

// The property sheet of the shown archive and of these entries, if there are any; ArcEntryMap::None alone: of all
// together. Attributes and times that the user changes there go into the archive. Returns when the sheet is closed.
void ShowItemProperties(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& selected);
