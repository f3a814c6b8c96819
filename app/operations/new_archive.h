#pragma once

#include "app/archiver/operation.h"

class CKAVORODoc;
class QWidget;

// Gives the empty tab a new archive that is to be saved later, of the format that the user wants. False: cancelled.
bool ChooseNewArchive(CKAVORODoc& document, QWidget* owner, TabData& tab, ArcOperation& operation);
// The same without a question, for a new folder or file: as the settings say.
bool StartUsualArchive(CKAVORODoc& document, TabData& tab);
