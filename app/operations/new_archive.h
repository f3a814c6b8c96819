#pragma once

#include <string>

#include "app/dialogs/format_choice_dialog.h"

class CKAVORODoc;
class QWidget;

// Gives the empty tab a new archive that is to be saved later, of the format that the user wants; `oneFile` is the name
// of the file when nothing else goes into it. With `mayName` the user may rather settle everything in the creation
// dialog: then the choices hold the format, and the tab stays as it is. The note stands below the question.
FormatAnswer ChooseNewArchive(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::string& oneFile,
                              bool mayName, ArcOperation& operation, const QString& note = {});
// The same without a question, for a new folder or file: as the settings say.
bool StartUsualArchive(CKAVORODoc& document, TabData& tab);
