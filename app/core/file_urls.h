#pragma once

#include <QUrl>
#include <string>

// Files as other programs name them. A path may hold any byte, so it is taken as it is and percent-encoded; Qt's own
// conversions lose what is no UTF-8.
QUrl FileUrl(const std::string& path);
std::string LocalPath(const QUrl& url);  // empty: no path leads to it

// Sandboxed programs get and hand on a file in a folder of its own, where the desktop hides whatever is put beside it.
// This is the file's path for everybody else. Any other path stays as it is.
std::string PathOutsideSandbox(const std::string& path);
