#pragma once

#include <string>

class QWidget;

struct SplitRequest {
    std::string file;              // full path; empty: the user picks one
    std::string folder = {};       // proposed for the pieces; empty: the desktop
    bool closeAfterSplit = false;  // asked for this one file; one that is too small to be split is refused at once
};

// The dialog that cuts a file into pieces. True when at least one file was split.
bool ShowSplitDialog(QWidget* owner, const SplitRequest& request);
