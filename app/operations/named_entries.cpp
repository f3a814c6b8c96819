/*
 * Looks up entries that were named from an earlier listing in the present one, and gives back
 * names as this listing has them. All three functions rest on `findNamed`, but differ in what
 * happens to a miss. `FindEntriesAgain` may accept a newer version under the same path and tells
 * the user of the rest, while `EachEntryOf` and `StillThere` leave misses out silently.
 */
#include "app/operations/named_entries.h"

#include <algorithm>

#include "app/archiver/entries.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"

namespace {

void tellGone(QWidget* owner, const std::vector<std::string>& gone) {
    constexpr size_t mostNames = 10;
    QString text = "次の項目は、その後に書庫の中で変更または削除されています。\n";
    for (size_t at = 0; at < std::min(gone.size(), mostNames); ++at) text += "\n" + ToQString(gone[at]);
    if (gone.size() > mostNames) text += QString("\n(ほか %1 個)").arg(gone.size() - mostNames);
    AppMessageBox(text, Box::Warning, owner);
}

// What was written before the names were listed has been another entry then, and was given the name since.
bool isNewerVersion(const ArcName& name, const ArcEntry& entry) {
    constexpr FileTime mostRounding = 2'000'000'000;  // a DOS time has steps of two seconds
    const FileTime listed = name.listed.writeTime;
    return entry.writeTime == NoTime || listed == NoTime || entry.writeTime >= listed - mostRounding;
}

}  // namespace

bool FindEntriesAgain(QWidget* owner, const ArcEntryMap& entries, NamedFor use, std::vector<ArcName>& names) {
    std::vector<std::string> gone;
    RunOnWorker([&] {  // there may be a million
        // Names that are found are replaced at once, so the list is partly renewed even when the
        // result is false.
        for (ArcName& name : names) {
            uint32_t entry = entries.findNamed(name);
            const uint32_t first = entry == ArcEntryMap::None ? entries.find(name.path) : ArcEntryMap::None;
            // With two entries of that path it would be a guess which one took the place, so only
            // a path that occurs once counts.
            const bool isOnly = first != ArcEntryMap::None && entries.findNext(first) == ArcEntryMap::None;
            // Whoever changes the archive never gets here, so that a delete can't hit a version
            // that the user has not seen.
            if (use == NamedFor::Reading && isOnly && isNewerVersion(name, entries[first])) entry = first;
            if (entry == ArcEntryMap::None)
                gone.push_back(name.path);
            else
                name = entries.nameOf(entry);
        }
    });
    if (!gone.empty()) tellGone(owner, gone);
    return gone.empty();
}

std::vector<ArcName> EachEntryOf(const ArcEntryMap& entries, const std::vector<ArcName>& names) {
    std::vector<ArcName> all;
    std::vector<uint32_t> open;
    for (const ArcName& name : names) {
        const uint32_t entry = entries.findNamed(name);
        if (entry != ArcEntryMap::None) open.push_back(entry);
    }
    while (!open.empty()) {
        const uint32_t entry = open.back();
        open.pop_back();
        // The children are taken before the check for made-up folders, since a folder without an
        // entry of its own may still hold real ones.
        if (entries.isFolder(entry)) {
            const auto children = entries.children(entry);
            open.insert(open.end(), children.begin(), children.end());
        }
        if (entries[entry].archiveIndex == MadeUpEntry) continue;
        all.push_back(entries.nameOf(entry));
        // Now a folder's name stands for its own entry alone, not for what lies in it.
        all.back().kind = ArcName::Entry;
    }
    return all;
}

std::vector<ArcName> StillThere(const ArcEntryMap& entries, const std::vector<ArcName>& names) {
    std::vector<ArcName> there;
    for (const ArcName& name : names) {
        const uint32_t entry = entries.findNamed(name);
        if (entry == ArcEntryMap::None) continue;
        there.push_back(entries.nameOf(entry));
        // The listing's own kind would turn a folder that `EachEntryOf` narrowed to its single
        // entry into something else again.
        there.back().kind = name.kind;
    }
    return there;
}
