/*
 * Prepares the text of a log for showing and finds the links in its lines. BuildLogText cuts the
 * log into lines, drops the blank ones at both ends and adds a summary from the counts.
 * FindLogLinks looks at a single line and keeps no state, so the colouring and the clicks of a
 * view can both ask it and agree.
 */
#include "app/dialogs/log_text.h"

#include <QRegularExpression>
#include <optional>
#include <string_view>

#include "common/look/text.h"

namespace {

// The next line without its end; nothing behind the last one.
std::optional<std::string_view> takeLine(std::string_view& text) {
    // A line end at the very end opens no further line: "a\r\n" gives "a" and then nothing.
    if (text.empty()) return std::nullopt;
    const size_t end = text.find('\n');
    std::string_view line = text.substr(0, end);
    text = end == std::string_view::npos ? std::string_view() : text.substr(end + 1);
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

// What the commands with these letters did; the others have no last line.
const char* wordOf(char letter) {
    switch (letter) {
        case 'a':
        case 'f':
            return "Compressed";
        case 'x':
            return "Extracted";
        case 't':
            return "Tested";
        case 'd':
            return "Deleted";
        case 'E':
            return "Encrypted";
        case 'D':
            return "Decrypted";
        default:
            return nullptr;
    }
}

QString summaryOf(const LogCounts& counts) {
    const char* word = wordOf(counts.letter);
    if (!word || counts.files == 0) return {};
    return counts.folders == 0
               ? QString("\n----\n%1 %2 File(s).\n").arg(word).arg(counts.files)
               : QString("\n----\n%1 %2 Folder(s) %3 File(s)\n").arg(word).arg(counts.folders).arg(counts.files);
}

}  // namespace

QString BuildLogText(const std::string& log, const LogCounts& counts) {
    std::string text;
    // CRLF shrinks, and only a last line without an end grows, by one byte.
    text.reserve(log.size() + 1);
    std::string_view rest = log;
    while (const auto line = takeLine(rest)) {
        if (text.empty() && line->empty()) continue;
        text.append(*line) += '\n';
    }
    while (text.ends_with("\n\n")) text.pop_back();
    // The summary starts with a line end of its own, which leaves a blank line above the dashes.
    return ToQString(text += FromQString(summaryOf(counts)));
}

std::vector<LogLink> FindLogLinks(const QString& line, bool web, bool digests) {
    // An address ends before a closing parenthesis, ASCII or full-width, or with the line.
    static const QRegularExpression digest("^SHA256: ([0-9A-Fa-f]{64})$"), address("https?://[^)）]+");
    if (digests) {
        // At most one link comes back, and a digest goes before an address. Its value starts at 8,
        // behind "SHA256: ".
        const auto found = digest.match(line);
        if (found.hasMatch()) return {{LogLink::Digest, int(found.capturedStart(1)), int(found.capturedLength(1))}};
    }
    if (web) {
        const auto found = address.match(line);
        if (found.hasMatch()) return {{LogLink::Web, int(found.capturedStart()), int(found.capturedLength())}};
    }
    return {};
}
