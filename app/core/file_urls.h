#pragma once

#include <QUrl>
#include <string>

// Files as other programs name them. A path may hold any byte, so it is taken as it is and percent-encoded; Qt's own
// conversions lose what is no UTF-8.
QUrl FileUrl(const std::string& path);
std::string LocalPath(const QUrl& url);  // empty: no path leads to it
