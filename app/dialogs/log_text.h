#pragma once

#include <QString>
#include <string>
#include <vector>

// What the lines of an operation's log tell about it. The engine's handlers and the programs that we run begin their
// lines with the same few words; the log is read by them.
enum class LogOperation { None, Compressed, Extracted, Tested, Deleted, Encrypted, Decrypted };
struct LogCounts {
    LogOperation operation = LogOperation::None;
    int files = 0, folders = 0;
    bool aborted = false;
};
LogCounts CountLogLines(const std::string& log);

// The log as it is shown: without blank lines around it, and with a last line such as "Extracted 3 File(s).".
QString BuildLogText(const std::string& log, bool withSummary);

// A part of a line that can be opened: a web address, or the SHA-256 value behind its label.
struct LogLink {
    enum Kind { Web, Digest } kind = Web;
    int start = 0, length = 0;
};
std::vector<LogLink> FindLogLinks(const QString& line, bool web, bool digests);
