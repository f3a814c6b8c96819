#pragma once

#include <string>

#include "app/archiver/operation.h"

class CKAVORODoc;
class QWidget;

// Gives the empty tab a new archive that is to be saved later, of the format that the user wants; `oneFile` is the name
// of the file when nothing else goes into it. False: cancelled.
bool ChooseNewArchive(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::string& oneFile,
                      ArcOperation& operation);
// The same without a question, for a new folder or file: as the settings say.
bool StartUsualArchive(CKAVORODoc& document, TabData& tab);
