#pragma once

#include <QString>
#include <string>
#include <vector>

class QWidget;

// Picks files and folders together.
struct PickedFiles {
    std::vector<std::string> paths;  // none: cancelled
    bool removeSources = false;      // the user wants them gone once they are packed
};
enum class PickFor { Archive, Upload, List };  // the button's text; a list has no box for removing
PickedFiles PickFilesAndFolders(QWidget* owner, const QString& title, const std::string& start, PickFor purpose);
