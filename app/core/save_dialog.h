#pragma once

#include <QString>
#include <string>
#include <vector>

struct FileRequest;

// The part of ShowFileDialog that saves. Qt's own dialog also where the desktop brings one: those look for an existing
// file before the name has its ending, and forget the folder when the format changes.
std::vector<std::string> ShowSaveDialog(FileRequest& request, const QString& folder);
