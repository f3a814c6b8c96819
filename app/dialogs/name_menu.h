#pragma once

#include "app/dialogs/archive_name.h"

class QComboBox;
class QEvent;
class QLineEdit;
class QWidget;

// The menu that turns the name of a new archive into a date, other letters and the like; it opens below `at`.
NameMenu ShowDateMacroMenu(QWidget* at, NameMenu current);

// For the event filter of a name's combo box: Ctrl+U makes the selected letters lower case, with Shift upper case, and
// Enter takes the name as it stands. True when the event is used up.
bool HandleNameKey(QLineEdit* field, QEvent* event);

// Asks, then forgets the names and folders of created archives.
void ClearCompressDirHistory(QComboBox* names);

// The user edits the pattern of dates in names. False when it stayed as it was.
bool DateFormatDlgProc(QWidget* owner);

// The field for the name of a new archive, which completes what is typed from the names used before.
QComboBox* MakeNameField();
