#pragma once

#include <string>

class QWidget;

// Asks for the name of a new folder in `folder`, or, with `rename`, for another one of `folder` itself. Empty:
// cancelled.
std::string FolderNameDlgProc(QWidget* owner, const std::string& folder, bool rename);
