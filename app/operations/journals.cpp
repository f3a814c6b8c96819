/*
 * Finds the SQLite journals that belong to chosen entries of an archive, so that they can travel
 * with their databases. The link is made by name: an entry's ending is cut off and the rest is
 * looked up as a path.
 */
#include "app/operations/journals.h"

#include <string>
#include <string_view>
#include <unordered_set>

#include "app/archiver/tab.h"
#include "common/files/sqlite_files.h"

namespace {

// By its size, since other files may be called "travel" and "travel-journal", too.
bool mayBeDatabase(const ArcEntryMap& entries, uint32_t entry) {
    // SQLite pages have at least 512 bytes and a database is whole pages: 1536 bytes pass, 1000 do
    // not.
    constexpr int64_t smallestPage = 512;
    return entry != ArcEntryMap::None && entries[entry].size > 0 && entries[entry].size % smallestPage == 0;
}

}  // namespace

std::vector<uint32_t> JournalsOf(const ArcEntryMap& entries, const std::function<bool(uint32_t database)>& isChosen) {
    std::vector<uint32_t> journals;
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        for (const std::string_view ending : SqliteChangesEndings) {
            // An empty journal holds no changes and is left out.
            if (!entries.name(entry).ends_with(ending) || entries.isFolder(entry) || entries[entry].size <= 0) continue;
            const std::string path = entries.path(entry);
            const uint32_t database = entries.find(path.substr(0, path.size() - ending.size()));
            if (mayBeDatabase(entries, database) && isChosen(database)) journals.push_back(entry);
        }
    }
    return journals;
}

std::vector<uint32_t> WithJournals(const TabData& tab, const std::vector<uint32_t>& chosen) {
    if (tab.isSite() || chosen.empty()) return chosen;
    const std::unordered_set<uint32_t> known(chosen.begin(), chosen.end());
    std::vector<uint32_t> all = JournalsOf(*tab.entries, [&](uint32_t database) { return known.contains(database); });
    // A journal that was chosen itself would otherwise be in the list twice.
    std::erase_if(all, [&](uint32_t journal) { return known.contains(journal); });
    // With 7 and 3 chosen and 4 the journal of 3, the result is 4, 7, 3.
    all.insert(all.end(), chosen.begin(), chosen.end());
    return all;
}
