#pragma once

#include <vector>

#include "common/archives/command.h"

class CKAVORODoc;
class QWidget;

// Asks for the comment of the shown ZIP archive, or for those of the selected entries of an LZH archive, and stores it.
void EditArchiveComment(CKAVORODoc& document, QWidget* owner, const std::vector<ArcName>& selected);
