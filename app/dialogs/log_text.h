#pragma once

#include <QString>
#include <string>
#include <vector>

#include "app/archiver/operation.h"

// The log as it is shown: without blank lines around it, and with a last line such as "Extracted 3 File(s).".
QString BuildLogText(const std::string& log, const LogCounts& counts);

// A part of a line that can be opened: a web address, or the SHA-256 value behind its label.
struct LogLink {
    enum Kind { Web, Digest } kind = Web;
    int start = 0, length = 0;
};
std::vector<LogLink> FindLogLinks(const QString& line, bool web, bool digests);
