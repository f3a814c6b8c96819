#include "app/operations/work_copies.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <iterator>
#include <map>
#include <span>
#include <unordered_set>

#include "app/archiver/arc.h"
#include "app/archiver/switches.h"
#include "app/core/look_up.h"
#include "app/document/document.h"
#include "app/document/extract_place.h"
#include "app/document/running.h"
#include "app/operations/batch.h"
#include "app/operations/journals.h"
#include "app/operations/neighbour_copies.h"
#include "app/operations/note_copies.h"
#include "app/operations/run_guard.h"
#include "app/operations/site_copies.h"
#include "app/operations/spare_copies.h"
#include "common/archives/meant_entry.h"
#include "common/archives/volumes.h"
#include "common/files/copy_origin.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"

namespace {

namespace fs = std::filesystem;

std::string newFolder(TabData& tab) {
    std::error_code trouble;
    const std::string folder = NewLaidFolder(tab, trouble);
    ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder));
    return folder;
}

// Others have put something else in the place of what the user has edited. He has been asked about that edit and put it
// off, so it waits for the closing of the archive. Who opens the entry wants to see what the list shows.
bool isReplacedMeanwhile(const TabData& tab, const OpenedItem& item) {
    const bool isListed = !tab.isSite() && item.packed.size != notListed;
    return isListed && ChangeTimeOf(item.file) == item.offered &&
           tab.entries->findNamed(item.name()) == ArcEntryMap::None;
}

// An edited copy is the user's work; any other one is as good as new while the entry is the same. A second copy would
// let him edit the entry in two windows, of which only one can go back.
const OpenedItem* findOpened(const CKAVORODoc& document, const TabData& tab, uint32_t entry, const std::string& path) {
    const ArcEntryMap& entries = *tab.entries;
    const bool isOnly = entries.find(path) == entry && entries.findNext(entry) == ArcEntryMap::None;
    for (auto item = tab.openedItems.rbegin(); item != tab.openedItems.rend(); ++item) {
        if (item->entry != path || !IsThere(item->file)) continue;
        const bool isFound = entries.findNamed(item->name()) == entry;
        // Each listing counts as another state of a site. Whether it still has what was copied, it is asked itself.
        const bool isSameState = tab.isSite() ? item->archive != FileStamp{} : item->archive == tab.stamp;
        if (!isOnly && !isFound) continue;
        if (item->isEdited()) {
            if (isReplacedMeanwhile(tab, *item)) continue;
            return &*item;
        }
        // A No about an archive from inside this one holds only until its tab closes, unless an older one has got it.
        if (item->isRefused && isFound && document.findTab(item->file) && !item->isInOlder()) return &*item;
        if (item->isRefused || item->way != OpenedItem::Opened) continue;
        if (isSameState || (isFound && item->packed.crc && entries[entry].crc)) return &*item;
        // An entry that AES encrypts has no checksum. It takes an edit back by its size and time alone, so these are
        // enough for a copy that a program or a tab has open. In place of any other one a new copy is made.
        if (!isFound || tab.isSite()) continue;
        if (document.findTab(item->file) || !ProgramsUsing(LaidFolder::around(item->file).path).empty()) return &*item;
    }
    return nullptr;
}

// Entries of one name would take each other's place, so each part gets a folder of its own.
std::vector<std::vector<uint32_t>> withoutNamesakes(const ArcEntryMap& entries, const std::vector<uint32_t>& all) {
    std::vector<std::vector<uint32_t>> parts;
    std::map<std::string, size_t> count;
    for (const uint32_t entry : all) {
        const size_t part = count[entries.path(entry)]++;
        parts.resize(std::max(parts.size(), part + 1));
        parts[part].push_back(entry);
    }
    return parts;
}

std::vector<PlacedCopy> placedAsInArchive(const ArcEntryMap& entries, const std::vector<uint32_t>& wanted,
                                          const std::string& folder) {
    std::vector<PlacedCopy> placed;
    for (const DiskRules rules = DiskRulesOf(folder); const uint32_t entry : wanted)
        placed.push_back({entry, folder + "/" + SanitizeExtractPath(entries.path(entry), rules).value_or("")});
    return placed;
}

// Nothing selected: everything, in a folder named after the archive.
std::vector<std::string> placesOf(const std::string& archive, const std::vector<ArcName>& names,
                                  const std::string& baseFolder, const std::string& folder) {
    if (names.empty()) return {MakeArchiveFolderPath(archive, folder)};
    const DiskRules rules = DiskRulesOf(folder);
    std::vector<std::string> places;
    places.reserve(names.size());
    for (const ArcName& name : names) {
        const std::string inside = baseFolder.empty() ? name.path : name.path.substr(baseFolder.size() + 1);
        places.push_back(folder + "/" + SanitizeExtractPath(inside, rules).value_or(""));
    }
    return places;
}

// Entries of one name lie under free ones.
std::vector<std::string> placesApart(const std::string& archive, const ArcEntryMap& entries,
                                     const std::vector<uint32_t>& wanted, const std::string& folder) {
    const ArcSelection selection = MakeExtractList(entries, wanted);
    std::vector<std::string> places = placesOf(archive, selection.names, selection.baseFolder, folder);
    std::unordered_set<std::string> taken;
    for (std::string& place : places) {
        if (taken.insert(place).second) continue;
        const fs::path path = place;
        place = path.parent_path() / MakeUniqueName(path.filename(), [&](const std::string& name) {
                    return taken.contains(path.parent_path() / name);
                });
        taken.insert(place);
    }
    return places;
}

// Where each of the entries lies when they were taken out for other programs; without any, what lies in the top folder.
std::vector<PlacedCopy> placedApart(const std::string& archive, const ArcEntryMap& entries,
                                    const std::vector<uint32_t>& wanted, const std::string& folder) {
    const std::vector<std::string> places = placesApart(archive, entries, wanted, folder);
    if (wanted.empty()) {
        const auto top = entries.children(ArcEntryMap::None);
        return placedAsInArchive(entries, {top.begin(), top.end()}, places.front());
    }
    std::vector<PlacedCopy> placed;
    placed.reserve(wanted.size());
    for (size_t at = 0; at < wanted.size(); ++at) placed.push_back({wanted[at], places[at]});
    return placed;
}

struct TakenOut {
    int code = ArcFailed;
    std::vector<std::string> places;  // of what was wanted, there or not
};

TakenOut takeOut(const TabData& tab, const std::vector<uint32_t>& wanted, const std::string& folder, CopyPaths paths,
                 Overwrite namesakes, ArcOperation& operation) {
    if (tab.type == ArchiveTypeCode::Dgca && !wanted.empty()) {
        AppMessageBox(Str::DgcaNoSingleExtraction, Box::Warning);
        return {};
    }
    ArcCommand command = GetArc().MakeCommand(OperationKind::ToWorkFolder, tab, operation.choices);
    command.outputFolder = folder;
    command.overwrite = namesakes;
    std::vector<std::string> places;
    // Of very many entries this takes a while.
    RunOnWorker([&, archive = tab.path, entries = tab.entries] {
        ArcSelection selection = MakeExtractList(*entries, wanted);
        command.names = std::move(selection.names);
        if (paths == CopyPaths::OwnNames) command.baseFolder = selection.baseFolder;
        places = placesOf(archive, command.names, command.baseFolder, folder);
    });
    if (wanted.empty()) {
        command.outputFolder = places.front();
        std::error_code trouble;
        if (!MakeFolderTree(command.outputFolder, trouble)) {
            ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder));
            return {};
        }
    }
    return {GetArc().Command(command, operation).code, std::move(places)};
}

// The other files of the sets to which these volumes belong by their names. An archive opens only with all of them.
std::vector<uint32_t> otherVolumes(const ArcEntryMap& table, const std::vector<uint32_t>& files) {
    std::map<uint32_t, std::unordered_set<std::string>> setsIn;  // each folder
    for (const uint32_t file : files) {
        if (std::string set = SetNameOf(std::string(table.name(file))); !set.empty())
            setsIn[table[file].parent].insert(std::move(set));
    }
    std::unordered_set<uint32_t> taken(files.begin(), files.end());
    std::vector<uint32_t> others;
    for (const auto& [folder, sets] : setsIn) {
        for (const uint32_t beside : table.children(folder)) {
            const bool isOfSet = !table.isFolder(beside) && sets.contains(SetNameOf(std::string(table.name(beside))));
            if (isOfSet && taken.insert(beside).second) others.push_back(beside);
        }
    }
    return others;
}

// The entry was renamed after another program had got the copy. An editor would show the old name, a mail take it
// along, and its ending may belong to another program. Whoever is still at work there goes on with that copy, and so
// does an archive from inside this one, which any window may show.
bool hasOldName(const CKAVORODoc& document, const OpenedItem& item) {
    const fs::path file = item.file, folder = file.parent_path();
    const std::optional<std::string> place = SanitizeExtractPath(item.entry, folder);
    return place && file.filename() != fs::path(*place).filename() && LaidFolder::around(file).isLent() &&
           !item.isEdited() && !document.findTab(item.file) && ProgramsUsing(folder).empty();
}

// The copies that can be given once more; empty where there is none.
std::vector<std::string> knownCopies(const CKAVORODoc& document, const TabData& tab,
                                     const std::vector<uint32_t>& wanted) {
    std::vector<std::string> copies;
    copies.reserve(wanted.size());
    for (const uint32_t entry : wanted) {
        const OpenedItem* known = findOpened(document, tab, entry, tab.entries->path(entry));
        copies.push_back(known && !hasOldName(document, *known) ? known->file : std::string());
    }
    return copies;
}

// A file that takes the place of another one is whole; one that is written to may not be. A time far ahead is that of
// another clock or zone, and tells nothing.
bool isBeingWritten(const FileStamp& now, const FileStamp& before) {
    constexpr FileTime longestPause = std::chrono::nanoseconds(std::chrono::seconds(3)).count();
    return now.inode == before.inode && std::abs(FromUnixTime(std::time(nullptr)) - now.writeTime) < longestPause;
}

// Others may have replaced the archive while the user stayed in the window. What they have brought is opened then, not
// the copy of what was there before: the list is read again, and `entries` become those of the same paths in it. Where
// the disk does not answer at once, the copies are all that there is. False: the user has gone to another tab
// meanwhile.
bool followReplaced(CKAVORODoc& document, std::vector<uint32_t>& entries) {
    TabData& tab = document.current();
    if (document.operation() || tab.isSite()) return true;
    const std::optional<FileStamp> now = LookUpAtOnce([path = tab.path] { return FreshFileStamp(path); });
    if (!now || now == FileStamp{} || isBeingWritten(*now, tab.stamp)) return true;
    const std::shared_ptr<const ArcEntryMap> before = tab.entries;
    if (!document.refreshIfChanged(tab, *now)) return true;
    if (&tab != &document.current()) return false;
    for (uint32_t& entry : entries) {
        const uint32_t same = tab.entries->findNamed(before->nameOf(entry));
        entry = same == ArcEntryMap::None ? tab.entries->find(before->path(entry)) : same;
    }
    std::erase(entries, ArcEntryMap::None);
    return true;
}

}  // namespace

std::string NewLaidFolder(TabData& tab, std::error_code& reason) {
    reason.clear();
    if (tab.workFolder.empty() || !IsThere(tab.workFolder)) {
        tab.workFolder = CreateTempWorkFolder("opened", reason);
        NameArchiveOf(tab.workFolder, tab.title, tab.path);
    }
    if (reason) return {};
    // A copy that nobody wanted is gone, but still noted: another one in its place would count as its edit.
    std::unordered_set<std::string> noted;
    const size_t inside = tab.workFolder.size() + 1;
    for (const OpenedItem& item : tab.openedItems) noted.insert(item.file.substr(0, item.file.find('/', inside)));
    // Names that are the same in a URL, by which ProgramsUsing finds them.
    std::string folder;
    for (int number = 1; folder.empty() || noted.contains(folder) || IsThere(folder); ++number)
        folder = tab.workFolder + "/item" + std::to_string(number);
    fs::create_directory(folder, reason);
    return reason ? std::string() : folder;
}

std::vector<std::string> PlacesInTemp(const TabData& tab, const std::vector<uint32_t>& entries,
                                      const std::string& folder) {
    return placesApart(tab.path, *tab.entries, entries, folder);
}

std::vector<std::string> ExtractToTemp(const TabData& tab, const std::vector<uint32_t>& entries,
                                       const std::string& folder, CopyPaths paths, ArcOperation& operation) {
    // A copy that may go back into the archive must not be taken for that of a namesake.
    const bool keepsAll = entries.empty() && paths == CopyPaths::OwnNames;
    const Overwrite namesakes = keepsAll ? Overwrite::Rename : Overwrite::All;
    TakenOut all = takeOut(tab, entries, folder, paths, namesakes, operation);
    const bool isWhole = all.code == ArcDone && RunOnWorker([&] { return std::ranges::all_of(all.places, IsThere); });
    return isWhole ? std::move(all.places) : std::vector<std::string>();
}

std::vector<std::string> ExtractForTransfer(TabData& tab, const std::vector<uint32_t>& entries,
                                            const std::string& folder, ArcOperation& operation) {
    operation.choices.attributes = HasOption(GetProfileString({"Option", "UserExtractOption"}), "-a1");
    const int code = takeOut(tab, entries, folder, CopyPaths::OwnNames, Overwrite::Rename, operation).code;
    if (operation.cancel || code == ArcCancelled) return {};
    std::vector<PlacedCopy> copies = RunOnWorker(
        [&, archive = tab.path, table = tab.entries] { return placedApart(archive, *table, entries, folder); });
    if (!NoteCopies(tab, folder, std::move(copies), OpenedItem::Lent, operation)) return {};
    return RunOnWorker([&] {
        std::vector<std::string> files;
        std::error_code ignored;
        for (const fs::directory_entry& entry : fs::directory_iterator(folder, ignored)) files.push_back(entry.path());
        std::ranges::sort(files);
        return files;
    });
}

std::vector<std::string> OpenedCopies(CKAVORODoc& document, std::vector<uint32_t> entries) {
    const bool isAnyKnown =
        !std::ranges::all_of(knownCopies(document, document.current(), entries), &std::string::empty);
    if (isAnyKnown && !followReplaced(document, entries)) return {};
    std::vector<uint32_t> missing, wanted = entries;
    std::ranges::copy(otherVolumes(*document.current().entries, entries), std::back_inserter(wanted));
    std::vector<std::string> copies = knownCopies(document, document.current(), wanted);
    LeaveOldNeighbours(document, wanted, copies);
    const bool mayBeOutdated = document.current().isSite() && !document.operation();
    if (!mayBeOutdated && std::ranges::count(copies, "") == 0) {  // an open copy can be shown during other work
        copies.resize(entries.size());
        return copies;
    }
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    TabData& tab = *running.tab;
    if (tab.isSite()) {
        GiveUpOutdated(tab, copies, running);
        if (WasCancelled(running)) return {};
        copies = knownCopies(document, tab, wanted);
    }
    for (size_t i = 0; i < wanted.size(); ++i) {
        if (copies[i].empty()) missing.push_back(wanted[i]);
    }
    uint64_t size = 0;
    for (const uint32_t entry : missing) size += std::max<int64_t>((*tab.entries)[entry].size, 0);
    MakeRoomForCopies(document, copies, size);
    const auto known = std::ranges::find_if_not(copies, &std::string::empty);
    const std::string neighbour = known == copies.end() ? std::string() : *known;
    copies.resize(entries.size());
    std::map<uint32_t, std::string> places;
    for (const std::vector<uint32_t>& part : withoutNamesakes(*tab.entries, WithJournals(tab, missing))) {
        const std::string folder = newFolder(tab);
        if (folder.empty()) return {};
        takeOut(tab, part, folder, CopyPaths::AsInArchive, Overwrite::All, running);
        std::error_code ignored;
        if (WasCancelled(running) || fs::is_empty(folder, ignored)) RemoveFolderTree(folder, ignored);
        if (WasCancelled(running)) return {};
        std::vector<PlacedCopy> copies = placedAsInArchive(*tab.entries, part, folder);
        if (!IsThere(folder) || !NoteCopies(tab, folder, copies, OpenedItem::Opened, running)) continue;
        if (!neighbour.empty()) JoinNeighbour(tab, neighbour, folder, copies);
        for (const PlacedCopy& copy : copies) places[copy.entry] = copy.file;
    }
    for (size_t i = 0; i < entries.size(); ++i) {
        if (copies[i].empty()) copies[i] = places[entries[i]];
        if (!IsThere(copies[i])) copies[i].clear();
    }
    return copies;
}

void GiveUpCopies(const CKAVORODoc& document, TabData& tab) {
    for (OpenedItem& item : tab.openedItems) {
        if (!document.findTab(item.file)) item.archive = {};
    }
}

bool IsCopyOf(const OpenedItem& item, const ArcName& name, const TabData& tab) {
    const bool isPathEnough = name.kind == ArcName::Tree || tab.isSite();
    return IsWithin(item.entry, name.path) &&
           (isPathEnough || FindNamedEntry(name, item.archive, {item.packed}).has_value());
}

void FollowEntry(OpenedItem& item, const std::string& path) {
    if (path != item.entry) NameEntryOf(item.file, path);
    item.entry = path;
}

std::string OpenedCopyAmongAll(CKAVORODoc& document, uint32_t entry) {
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    TabData& tab = *running.tab;
    const std::string folder = newFolder(tab);
    if (folder.empty()) return {};
    running.choices.attributes = true;  // a program may start its neighbours
    const std::vector<std::string> all = ExtractToTemp(tab, {}, folder, CopyPaths::AsInArchive, running);
    if (all.empty()) {
        std::error_code ignored;
        RemoveFolderTree(folder, ignored);
        return {};
    }
    const auto top = tab.entries->children(ArcEntryMap::None);
    const size_t before = tab.openedItems.size();
    const std::string place = placedAsInArchive(*tab.entries, {entry}, all.front()).front().file;
    // A browser writes nothing beside a page: its style sheet is edited by the user.
    const OpenedItem::Way neighbours = IsProgram(place) ? OpenedItem::Beside : OpenedItem::Lent;
    if (!NoteCopies(tab, folder, placedAsInArchive(*tab.entries, {top.begin(), top.end()}, all.front()), neighbours,
                    running))
        return {};
    for (OpenedItem& item : std::span(tab.openedItems).subspan(before)) {
        if (item.file == place) item.way = OpenedItem::Opened;
    }
    return place;
}
