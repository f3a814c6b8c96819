/*
 * Follows up a transfer whose files have been stored: tells the user what was left out, works out
 * the path that each file has in the archive, and selects the new entries in the target tab.
 * ShowStored gives the order: the messages come first, then PlacesOf and the choice of what to
 * select run together on a worker, then the selection is made. The places it returns stand in the
 * order of the given files and may include ones that aren't selected.
 */
#include "app/operations/show_stored.h"

#include <filesystem>
#include <unordered_map>

#include "app/archiver/tab.h"
#include "app/core/volumes.h"
#include "app/operations/move_entries.h"
#include "app/operations/selection_stays.h"
#include "app/operations/store_files.h"
#include "app/operations/transfer.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// An entry that may have kept its place is not what arrived: the next key may be Delete. Nor is one of the same name as
// a file that came with the folders around it. `before`: the folder's archive as it was.
std::vector<ArcName> namesOfArrived(const std::vector<std::string>& places, const StoredFiles& stored,
                                    const std::string& folder, const ArcEntryMap& before) {
    const bool someStayedOut = stored.result.skipped > 0 || !stored.result.failures.empty();
    std::vector<ArcName> names;
    names.reserve(places.size());
    for (const std::string& place : places) {
        if (FolderOf(place) != folder) continue;
        // One skipped or failed file is enough to make every entry doubtful that `before` lists
        // already; then only paths new to the archive are selected.
        if (!someStayedOut || before.find(place) == ArcEntryMap::None) names.push_back({place});
    }
    return names;
}

// The failures name only what could not be stored, and the rest has been copied.
void tellWhatStays(const Transfer& transfer, const StoredFiles& stored) {
    TellStayedOut(nullptr, stored);
    if (transfer.move && stored.result.code == ArcSomeFailed && stored.result.files > 0) TellThatOriginalsStay();
}

}  // namespace

std::vector<std::string> PlacesOf(const std::vector<std::string>& files, const StoredFiles& stored,
                                  const std::string& folder) {
    std::unordered_map<std::string, std::string> others;
    // emplace keeps the first path for a source. StoreSources puts what the engine tells ahead of
    // its own targets, so the engine's path wins.
    for (const ArcRenamed& one : stored.sources.renamed)
        others.emplace(fs::path(one.source).lexically_normal(), one.path);
    const std::string& base = stored.sources.baseFolder;
    std::vector<std::string> places;
    places.reserve(files.size());
    for (const std::string& file : files) {
        const fs::path path = fs::path(file).lexically_normal();
        const auto other = others.find(path);
        // "/a/b/" has no file name at its end, so its parent path "/a/b" is taken, which gives
        // "b".
        const fs::path source = path.has_filename() ? path : path.parent_path();
        // With the base "/a", "/a/b/c" is named "b/c", and just "c" if it lies outside the base.
        const fs::path name = IsBelow(source, base) ? source.lexically_relative(base) : source.filename();
        places.push_back(other != others.end() ? other->second : PathIn(folder, name));
    }
    return places;
}

void TellThatOriginalsStay() {
    AppMessageBox("格納できなかった項目があるため、元の項目は一つも削除していません。", Box::Information);
}

std::vector<std::string> ShowStored(const Transfer& transfer, const std::vector<std::string>& files,
                                    const StoredFiles& stored, const ArcEntryMap& before,
                                    const SelectionStays& selectionStays) {
    tellWhatStays(transfer, stored);
    // Comes after the messages, so that they appear even if nothing has arrived.
    if (stored.result.files + stored.result.folders == 0) return {};
    const std::string& folder = transfer.target.folder;
    std::vector<std::string> places;
    const std::vector<ArcName> arrived = RunOnWorker([&] {
        places = PlacesOf(files, stored, folder);
        return namesOfArrived(places, stored, folder, before);
    });
    SelectArrived(*transfer.target.tab, folder, arrived, selectionStays);
    return places;
}
