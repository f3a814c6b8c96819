#pragma once

#include <cstdint>
#include <string>
#include <vector>

class CKAVORODoc;
class QWidget;

// MS EXPAND: the selected entries whose names end with "_" are expanded into `proposed` or a folder that the user
// chooses.
void ExpandEntries(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& selected,
                   const std::string& proposed);
