/*
 * Looks after the copies of entries that other programs have open: gathers the work in them that
 * closing would lose, and keeps them tied to the right entry and archive. WorkOf feeds
 * HoldsUnsavedWork, while the other two functions pass names on through NameEntryOf.
 */
#include "app/document/tab_work.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string>
#include <unordered_map>

#include "app/archiver/tab.h"
#include "app/core/volumes.h"
#include "common/archives/meant_entry.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/work_folders.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

std::vector<fs::path> WorkOf(const TabData& tab) {
    std::vector<fs::path> work;
    if (!tab.workFolder.empty()) work = WorkIn(tab.workFolder);
    std::set<fs::path> others;
    std::string last;  // a large copy has very many items in one folder
    for (const OpenedItem& item : tab.openedItems) {
        const auto liesIn = [&](const std::string& folder) { return !folder.empty() && IsBelow(item.file, folder); };
        // WorkIn has covered the tab's own folder already. With 1,000 items in a row in one other
        // folder, around() runs for the first only; the set catches folders that come up again
        // later.
        if (liesIn(tab.workFolder) || liesIn(last)) continue;
        last = LaidFolder::around(item.file).path;
        if (!last.empty()) others.insert(last);
    }
    for (const fs::path& laid : others) std::ranges::move(LaidFolder(laid).work(), std::back_inserter(work));
    return work;
}

void NameMovedCopies(const std::vector<OpenedItem>& items, const std::string& workFolder, const std::string& archive) {
    for (const OpenedItem& item : items) {
        // Without a work folder of its own, the tab can only have copies from elsewhere.
        const bool hasMovedHere = workFolder.empty() || !IsBelow(item.file, workFolder);
        if (hasMovedHere) NameEntryOf(item.file, item.entry, archive);
    }
}

bool HoldsUnsavedWork(TabData& tab) {
    return (tab.isNew && IsThere(tab.path)) || !EditedItems(tab.openedItems).empty() || !WorkOf(tab).empty();
}

void FollowNames(std::vector<OpenedItem>& items, const ArcEntryMap& entries) {
    std::unordered_map<uint32_t, uint32_t> places;
    for (OpenedItem& item : items) {
        const ArcName name = item.name();
        if (name.kind != ArcName::Entry || item.archive != entries.stamp ||
            entries.findNamed(name) != ArcEntryMap::None)
            continue;
        // Built once, and only when some name is really missing. Folders are left out.
        if (places.empty()) {
            for (uint32_t entry = 0; entry < entries.size(); ++entry) {
                if (!entries.isFolder(entry)) places.emplace(entries[entry].archiveIndex, entry);
            }
        }
        const auto found = places.find(name.index);
        // The same index is not enough: the entry there must also hold what was named, or the item
        // keeps its old name.
        if (found == places.end() || !HoldsWhatWasNamed(name, entries[found->second])) continue;
        item.entry = entries.path(found->second);
        NameEntryOf(item.file, item.entry);
    }
}
