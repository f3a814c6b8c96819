#pragma once

#include "app/dialogs/archive_name.h"

class QComboBox;
class QWidget;

// The menu that turns the name of a new archive into a date, other letters and the like; it opens below `at`.
NameMenu ShowDateMacroMenu(QWidget* at, NameMenu current);

// Asks, then forgets the names and folders of created archives.
void ClearCompressDirHistory(QComboBox* names);

// The user edits the pattern of dates in names. False when it stayed as it was.
bool DateFormatDlgProc(QWidget* owner);
