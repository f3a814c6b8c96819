#include "app/dialogs/log_text.h"

#include <QRegularExpression>
#include <optional>
#include <string_view>

#include "common/look/text.h"

namespace {

constexpr size_t shortestLine = 6;

struct Beginning {
    std::string_view text;
    LogOperation operation;
};
// The first that fits counts.
constexpr Beginning beginnings[] = {
    {"Melt", LogOperation::Extracted},       {"Dele", LogOperation::Deleted},
    {"dele", LogOperation::Deleted},         {"Test", LogOperation::Tested},
    {"succ", LogOperation::Extracted},       {"ext", LogOperation::Extracted},
    {"Ext", LogOperation::Extracted},        {"Compre", LogOperation::Compressed},
    {"Froz", LogOperation::Compressed},      {"Add", LogOperation::Compressed},
    {"add", LogOperation::Compressed},       {"zdd", LogOperation::Compressed},
    {"A_a", LogOperation::Compressed},       {"a_a", LogOperation::Compressed},
    {"z_a", LogOperation::Compressed},       {" Add", LogOperation::Compressed},
    {" Updat", LogOperation::Compressed},    {"  Add", LogOperation::Compressed},
    {"  add", LogOperation::Compressed},     {"    t", LogOperation::Tested},
    {"  ext", LogOperation::Extracted},      {" Freshen", LogOperation::Compressed},
    {"Encrypted ", LogOperation::Encrypted}, {"Decrypted ", LogOperation::Decrypted},
};

// They name the archive and begin like its entries.
constexpr std::string_view headers[] = {"Extracting from archive", "Testing archive", "Deleting archive"};

const Beginning* recognise(std::string_view line) {
    if (line.size() < shortestLine) return nullptr;
    for (const std::string_view header : headers) {
        if (line.starts_with(header)) return nullptr;
    }
    for (const Beginning& one : beginnings) {
        if (!line.starts_with(one.text)) continue;
        const bool isWord = one.text != "ext" && one.text != "Ext";
        return isWord || line.size() < 8 || line[7] != ' ' ? &one : nullptr;  // "Extract ..." is a sentence
    }
    return nullptr;
}

// The next line without its end; nothing behind the last one.
std::optional<std::string_view> takeLine(std::string_view& text) {
    if (text.empty()) return std::nullopt;
    const size_t end = text.find('\n');
    std::string_view line = text.substr(0, end);
    text = end == std::string_view::npos ? std::string_view() : text.substr(end + 1);
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

const char* wordOf(LogOperation operation) {
    switch (operation) {
        case LogOperation::Compressed:
            return "Compressed";
        case LogOperation::Extracted:
            return "Extracted";
        case LogOperation::Tested:
            return "Tested";
        case LogOperation::Deleted:
            return "Deleted";
        case LogOperation::Encrypted:
            return "Encrypted";
        case LogOperation::Decrypted:
            return "Decrypted";
        case LogOperation::None:
            break;
    }
    return nullptr;
}

QString summaryOf(const LogCounts& counts) {
    const char* word = wordOf(counts.operation);
    if (!word || counts.aborted || counts.files == 0) return {};
    return counts.folders == 0
               ? QString("\n----\n%1 %2 File(s).\n").arg(word).arg(counts.files)
               : QString("\n----\n%1 %2 Folder(s) %3 File(s)\n").arg(word).arg(counts.folders).arg(counts.files);
}

}  // namespace

LogCounts CountLogLines(const std::string& log) {
    LogCounts counts;
    std::string_view rest = log;
    while (const auto line = takeLine(rest)) {
        if (line->starts_with("abor")) counts.aborted = true;
        const Beginning* known = recognise(*line);
        if (!known) continue;
        counts.operation = known->operation;
        const bool isFolder = line->ends_with('/') || line->ends_with('\\');
        ++(isFolder ? counts.folders : counts.files);
    }
    return counts;
}

QString BuildLogText(const std::string& log, bool withSummary) {
    std::string text;
    text.reserve(log.size() + 1);
    std::string_view rest = log;
    while (const auto line = takeLine(rest)) {
        if (text.empty() && line->empty()) continue;
        text.append(*line) += '\n';
    }
    while (text.ends_with("\n\n")) text.pop_back();
    const bool counts = withSummary && !text.starts_with("List");
    return ToQString(text) + (counts ? summaryOf(CountLogLines(text)) : QString());
}

std::vector<LogLink> FindLogLinks(const QString& line, bool web, bool digests) {
    static const QRegularExpression digest("^SHA256: ([0-9A-Fa-f]{64})$"), address("https?://[^)）]+");
    if (digests) {
        const auto found = digest.match(line);
        if (found.hasMatch()) return {{LogLink::Digest, int(found.capturedStart(1)), int(found.capturedLength(1))}};
    }
    if (web) {
        const auto found = address.match(line);
        if (found.hasMatch()) return {{LogLink::Web, int(found.capturedStart()), int(found.capturedLength())}};
    }
    return {};
}
