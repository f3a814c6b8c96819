#pragma once

#include <QString>
#include <string>

class QLineEdit;
class QPushButton;
class QWidget;

// Buttons that fill a field with what the user chooses. `number` is the button's control number.

enum class Browse { Folder, File, Program, Picture, Sound };

// The chooser starts at `start`, or at the usual place for that kind of file. Empty when cancelled. Only Folder and
// File need a title.
std::string BrowseFor(QWidget* owner, Browse kind, const std::string& start, const QString& title = {});

// A program whose path holds blanks is put in quotes, so that options can be typed behind it.
QPushButton* BrowseButton(int number, const QString& text, QLineEdit* field, Browse kind, const QString& title = {});
// For a field that holds a list like "*.zip;*.7z;", which AskNameList edits.
QPushButton* NameListButton(int number, const QString& text, QLineEdit* field, const QString& title,
                            const QString& prompt, bool plainNames = false);
