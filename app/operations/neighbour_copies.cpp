#include "app/operations/neighbour_copies.h"

#include <algorithm>
#include <filesystem>
#include <unordered_set>

#include "app/core/volumes.h"
#include "app/document/document.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/sqlite_files.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// What was dragged out of a folder lies there without it, and so does what has moved into one since. Then that folder,
// with the slash behind it, is missing for the copy's neighbours, too.
std::string folderLeftOut(const OpenedItem& item, const fs::path& laid) {
    const std::string now = FolderOf(item.entry), there = FolderOf(item.file.substr(laid.native().size() + 1));
    if (now.empty() || there.empty()) return now.empty() ? "" : now + "/";
    return now.ends_with("/" + there) ? now.substr(0, now.size() - there.size()) : "";
}

}  // namespace

void LeaveOldNeighbours(const CKAVORODoc& document, const std::vector<uint32_t>& wanted,
                        std::vector<std::string>& copies) {
    const TabData& tab = document.current();
    if (wanted.size() < 2 || tab.isSite() || document.operation()) return;
    const std::unordered_set<uint32_t> all(wanted.begin(), wanted.end());
    std::unordered_set<std::string> oldFolders, work;
    for (const OpenedItem& item : tab.openedItems) {
        if (!all.contains(tab.entries->find(item.entry))) continue;
        const bool isOutdated = item.archive != tab.stamp && tab.entries->findNamed(item.name()) == ArcEntryMap::None;
        if (item.isEdited() || document.findTab(item.file))
            work.insert(item.file);
        else if (isOutdated && IsThere(item.file))
            oldFolders.insert(LaidFolder::around(item.file).path);
    }
    if (oldFolders.empty()) return;
    for (std::string& copy : copies) {
        if (!work.contains(copy) && oldFolders.contains(LaidFolder::around(copy).path)) copy.clear();
    }
}

void JoinNeighbour(TabData& tab, const std::string& known, const std::string& folder, std::vector<PlacedCopy>& copies) {
    const LaidFolder from(folder), to = LaidFolder::around(known);
    // What was dragged out goes with its drag. A copy whose entry came from another archive may lie with that.
    const auto item = std::ranges::find(tab.openedItems, known, &OpenedItem::file);
    const bool mayJoin = item != tab.openedItems.end() && item->way == OpenedItem::Opened && !tab.isSite();
    if (!mayJoin || !to.isNoted() || !IsBelow(to.path, tab.workFolder)) return;
    const LaidFolder::States laid = to.laid();
    const std::string above = folder + "/" + folderLeftOut(*item, to.path);
    const auto placeOf = [&](const std::string& file) { return to.path.native() + "/" + file.substr(above.size()); };
    // A program may still save what it has read from a file that is gone. A journal would change the database there.
    const auto fits = [&](const PlacedCopy& copy) {
        if (!copy.file.starts_with(above)) return false;
        const std::string place = placeOf(copy.file);
        std::error_code ignored;
        return fs::is_regular_file(fs::symlink_status(copy.file, ignored)) && !IsThere(place) &&
               !laid.contains(place) && !IsSqliteJournal(place);
    };
    if (!std::ranges::all_of(copies, fits)) return;
    if (from.isSecret()) to.makeSecret();
    size_t left = copies.size();
    for (OpenedItem& item : tab.openedItems) {
        if (!IsBelow(item.file, folder)) continue;
        const std::string place = placeOf(item.file);
        std::error_code trouble;
        fs::create_directories(fs::path(place).parent_path(), trouble);
        if (!trouble) fs::rename(item.file, place, trouble);
        if (trouble) continue;  // it stays where it is
        item.file = place;
        item.stamp.changeTime = ChangeTimeOf(place);
        to.settle(place, item.stamp);
        --left;
    }
    for (PlacedCopy& copy : copies) {
        if (!IsThere(copy.file)) copy.file = placeOf(copy.file);
    }
    if (left == 0) from.removeUnused();
}
