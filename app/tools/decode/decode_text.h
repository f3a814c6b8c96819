#pragma once

#include <string>
#include <vector>

class QWidget;

// Decoding as the user sees it: progress, the question for the folder, the files under names that are free there, and
// the folder in the file manager. False: something is missing; the user has cancelled or been told.

// The text files are read as one text, so the parts of a file may lie in several of them.
bool DecodeTextFiles(QWidget* owner, const std::vector<std::string>& paths);
bool DecodeClipboardText(QWidget* owner);

// Converts a text in the JIS code of old mail to Shift_JIS, and shows or saves it as the user wants. Without a display
// it goes to standard output.
bool ConvertJisFile(QWidget* owner, const std::string& path);
