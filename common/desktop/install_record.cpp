/*
 * Keeps what an installation made in a text file, one fact to a line, and tells from it whether
 * this user has a working one. Writing joins each fact with lineOf. Reading splits the lines with
 * fieldsOf and sorts them into the record with takeLine, so a word must be spelt alike in
 * WriteInstallRecord and takeLine. The file is read anew for each question; nothing is held in
 * memory between calls.
 */
#include "common/desktop/install_record.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <initializer_list>
#include <vector>

#include "common/base/places.h"
#include "common/files/folders.h"

namespace fs = std::filesystem;

namespace {

// A line is a word and its values with tabs between them. Values may hold any byte.
std::string lineOf(const char* word, std::initializer_list<std::string> values = {}) {
    std::string line = word;
    for (const std::string& value : values) {
        line += '\t';
        // Escaping keeps raw tabs and line ends for the structure alone, so a file name that holds
        // a tab or a newline still takes up one field of one line.
        for (const char c : value)
            line += c == '\\' ? "\\\\" : c == '\t' ? "\\t" : c == '\n' ? "\\n" : std::string(1, c);
    }
    return line + '\n';
}

// Undoes lineOf, for a line without its newline. At least one field comes back, an empty one for
// an empty line, and a lone backslash at the end stands for itself.
std::vector<std::string> fieldsOf(const std::string& line) {
    std::vector<std::string> fields(1);
    for (size_t i = 0; i < line.size(); ++i) {
        if (line[i] == '\t') {
            fields.emplace_back();
        } else if (line[i] == '\\' && i + 1 < line.size()) {
            // Stepping over the escaped character keeps it from being read again: two backslashes
            // and a t give a backslash and a t, not a tab.
            const char next = line[++i];
            fields.back() += next == 't' ? '\t' : next == 'n' ? '\n' : next;
        } else {
            fields.back() += line[i];
        }
    }
    return fields;
}

void takeLine(InstallRecord& record, std::vector<std::string> fields) {
    // Missing values become empty and surplus ones are dropped. This comes before the references
    // are taken, as resizing may move the strings.
    fields.resize(4);
    const std::string &word = fields[0], &first = fields[1], &second = fields[2];
    if (fs::path(first).is_absolute()) {
        if (word == "folder") record.folder = first;
        if (word == "product") record.productFiles.insert(first);
        if (word == "file") record.desktopFiles[first] = second;
        if (word == "made-folder") record.madeFolders.insert(first);
    }
    if (word == "launcher-cache") record.launcherCache = first;
    if (word == "kind") record.kinds.insert(first);
    if (word == "icon") record.icons[first] = {second, std::atoi(fields[3].c_str())};
    if (word == "default") record.defaults.lines[first] = second;
    if (word == "kept-default") record.defaults.kept[first] = second;
    if (word == "made-defaults-file") record.defaults.madeFile = true;
    if (word == "made-defaults-group") record.defaults.madeGroup = true;
    if (word == "fixed-commands") record.fixedCommands = true;
}

// With "/" at its end; empty when the record lies elsewhere, and does not move with the home folder.
std::string homeAroundRecord() {
    // The slash keeps a home of /home/ann from matching a record under /home/anna.
    std::string home = UserFolder(UserPlace::Home) / "";
    return InstallRecordPath().native().starts_with(home) ? home : std::string();
}

}  // namespace

fs::path InstallRecordPath() {
    return UserFolder(UserPlace::Data) / "installed.tsv";
}

InstallRecord ReadInstallRecord() {
    InstallRecord record;
    const std::string home = homeAroundRecord();
    std::string formerHome;
    std::ifstream file(InstallRecordPath(), std::ios::binary);
    for (std::string line; std::getline(file, line);) {
        std::vector<std::string> fields = fieldsOf(line);
        // A line such as fixed-commands has no value, but fields[1] is read below.
        fields.resize(std::max<size_t>(fields.size(), 2));
        if (fields[0] == "home" && !home.empty() && !IsSameFile(fields[1], home)) formerHome = fields[1];
        if (!formerHome.empty() && fields[1].starts_with(formerHome)) {
            // The launchers still name the former place, so the program has to be installed anew.
            if (fields[0] == "folder") continue;
            // With /home/old/ noted and /home/new/ current, /home/old/x becomes /home/new/x.
            fields[1].replace(0, formerHome.size(), home);
        }
        takeLine(record, std::move(fields));
    }
    return record;
}

bool WriteInstallRecord(const InstallRecord& record, std::error_code& reason) {
    std::string text;
    // The home line goes first, since the reader can shift only the paths that come after it.
    if (const std::string home = homeAroundRecord(); !home.empty()) text += lineOf("home", {home});
    if (!record.folder.empty()) text += lineOf("folder", {record.folder});
    for (const fs::path& path : record.productFiles) text += lineOf("product", {path});
    for (const auto& [path, digest] : record.desktopFiles) text += lineOf("file", {path, digest});
    for (const fs::path& path : record.madeFolders) text += lineOf("made-folder", {path});
    if (record.launcherCache) text += lineOf("launcher-cache", {*record.launcherCache});
    for (const std::string& kind : record.kinds) text += lineOf("kind", {kind});
    for (const auto& [kind, icon] : record.icons) text += lineOf("icon", {kind, icon.file, std::to_string(icon.index)});
    for (const auto& [type, line] : record.defaults.lines) text += lineOf("default", {type, line});
    for (const auto& [type, line] : record.defaults.kept) text += lineOf("kept-default", {type, line});
    if (record.defaults.madeFile) text += lineOf("made-defaults-file");
    if (record.defaults.madeGroup) text += lineOf("made-defaults-group");
    if (record.fixedCommands) text += lineOf("fixed-commands");
    return WriteFileOrFolder(InstallRecordPath(), text, reason);
}

std::optional<fs::path> InstalledFolder() {
    const fs::path folder = ReadInstallRecord().folder;
    // The error code keeps an unreadable folder from throwing; it then counts as not installed.
    std::error_code ignored;
    return !folder.empty() && fs::is_regular_file(folder / "kavoro", ignored) ? std::optional(folder) : std::nullopt;
}

bool IsWin11MenuInstalled() {
    const InstallRecord record = ReadInstallRecord();
    return !record.folder.empty() && record.fixedCommands;
}
