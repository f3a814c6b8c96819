#include "app/operations/copy_edits.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "app/core/file_jobs.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// The folders from which files are saved elsewhere, and whether copies of entries are among those.
using Sources = std::map<fs::path, bool>;

// Edited entries lie side by side there, from whichever folders of the archive they come. What a program has saved in a
// folder below others of them keeps that folder: a page would miss its pictures.
std::string folderFor(const fs::path& source, const Sources& sources) {
    if (sources.at(source)) return {};
    for (fs::path above = source.parent_path(); above.has_relative_path(); above = above.parent_path()) {
        if (sources.contains(above)) return PathIn(folderFor(above, sources), source.lexically_relative(above));
    }
    return {};
}

}  // namespace

bool CopyEditsTo(const std::string& folder, const std::vector<OpenedItem*>& items) {
    Sources sources;
    for (const OpenedItem* item : items) sources[fs::path(item->file).parent_path()] |= item->stamp.inode != 0;
    std::map<fs::path, std::vector<std::string>> files;  // by the folders that get them
    std::set<fs::path> taken;
    std::vector<std::pair<std::string, fs::path>> renamed;
    for (const OpenedItem* item : items) {
        const fs::path file = item->file;
        const fs::path place =
            fs::path(folder) / SanitizeExtractPath(folderFor(file.parent_path(), sources), folder).value_or("");
        const std::string known = file.filename();
        const std::string name = SanitizeExtractPath(LastPart(item->entry), folder).value_or(known);
        if (taken.insert(place / name).second && name == known)
            files[place].push_back(item->file);
        else
            renamed.emplace_back(item->file, place / name);
    }
    const auto copy = [](const std::vector<std::string>& from, const std::string& to) {
        const FileJobResult copied = CopyFileWithProgress(nullptr, from, to, FileJob::Copy);
        if (!copied.failures.empty())
            ShowSystemErrorBox(copied.failures.front().reason, ToQString(copied.failures.front().path));
        return copied.isWhole;
    };
    return std::ranges::all_of(files, [&](const auto& one) { return copy(one.second, one.first / ""); }) &&
           std::ranges::all_of(renamed, [&](const auto& one) {
               const fs::path place = one.second.parent_path();
               return copy({one.first}, place / MakeUniqueName(place, one.second.filename()));
           });
}
