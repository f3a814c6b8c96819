/*
 * Puts together the text of a question and, below it, what it is about: the first names, the total
 * if there are more, and the archive with the folder. Both versions of `NamedQuestion` only decide
 * how an item is named and leave the layout to `withNames`.
 */
#include "app/operations/named_question.h"

#include <algorithm>
#include <filesystem>

#include "app/core/volumes.h"
#include "app/document/work_archives.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// Of 12 items, ten are named, and the line after them gives 12 as the total, not the 2 left out.
constexpr size_t mostNames = 10;

std::string placeOf(const CKAVORODoc& document, const TabData& tab, const std::string& folder) {
    return ShownPath(document, tab) + (folder.empty() ? "" : "/" + folder);
}

template <typename Item, typename NameOf>
QString withNames(const std::string& question, const std::vector<Item>& items, NameOf nameOf,
                  const std::string& place) {
    std::string text = question + "\n";
    for (size_t at = 0; at < std::min(items.size(), mostNames); ++at) text += "\n" + nameOf(items[at]);
    if (items.size() > mostNames) text += "\n... (全 " + std::to_string(items.size()) + " 個)";
    return ToQString(text + "\n\n書庫: " + place);
}

}  // namespace

QString NamedQuestion(Str question, const std::vector<std::string>& files, const CKAVORODoc& document,
                      const TabData& tab, const std::string& folder, bool withoutFolders) {
    std::vector<fs::path> paths;
    // A folder given as "/a/b/" has no file name; its parent path is "/a/b", which ends in "b" and
    // can be named.
    for (const fs::path file : files) paths.push_back(file.has_filename() ? file : file.parent_path());
    const fs::path shared = FolderOfAll(paths);
    const auto nameOf = [&](const fs::path& path) {
        // With "/a" as the shared folder, "/a/b/x" is shown as "b/x", or as "x" without folders.
        return (withoutFolders ? path.filename() : path.lexically_relative(shared)).string();
    };
    return withNames(GetText(question), paths, nameOf, placeOf(document, tab, folder));
}

QString NamedQuestion(const std::string& question, const std::vector<ArcName>& entries, const CKAVORODoc& document,
                      const TabData& tab, const std::string& folder) {
    const auto nameOf = [](const ArcName& entry) {
        // The slash shows that a folder is meant with all its contents.
        return LastPart(entry.path) + (entry.kind == ArcName::Tree ? "/" : "");
    };
    return withNames(question, entries, nameOf, placeOf(document, tab, folder));
}
