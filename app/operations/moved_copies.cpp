#include "app/operations/moved_copies.h"

#include <QByteArray>
#include <QCborArray>
#include <QPointer>
#include <QTimer>
#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "app/archiver/tab.h"
#include "app/core/application.h"
#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/document/document.h"
#include "app/document/tab_work.h"
#include "app/operations/copy_list.h"
#include "app/operations/site_copies.h"
#include "app/operations/work_copies.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/files/run_folders.h"
#include "common/files/sqlite_files.h"
#include "common/files/told_entries.h"
#include "common/files/work_folders.h"
#include "common/instances/instances.h"
#include "common/look/worker.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

constexpr const char* listName = "/items.laid";  // a record of ours, not what an editor has saved there
constexpr int shortTimeLimit = 1000;             // milliseconds; the user sees a window that waits

// The same list for a later run. Another build of the program, which may know other records, looks for another name.
std::string listForLaterRun() {
    const FileStamp program = fileStamp("/proc/self/exe");
    return "/" + std::string(ListForLaterRun) + CKAVOROApp::version().toStdString() + "-" +
           std::to_string(program.size) + "-" + std::to_string(program.writeTime) +
           ".laid";  // the files of some packages all have one time
}

// Empty: the copy's entry has not gone along. Only editors are followed, not what other programs got to keep.
std::string placeAfterMove(const OpenedItem& item, const TabData& from, const ArcEntryMap& before,
                           const std::vector<ArcName>& entries, const std::vector<std::string>& places) {
    if (item.way != OpenedItem::Opened) return {};
    const auto moved = std::ranges::find_if(entries, [&](const ArcName& name) { return IsCopyOf(item, name, from); });
    if (moved == entries.end()) return {};
    const ArcName name = item.name();
    // Somebody else had put another file in its place, and that has moved with the folder around it.
    const bool wasReplaced =
        !from.isSite() && item.packed.size != notListed && before.findNamed(name) == ArcEntryMap::None;
    const bool isStillThere = from.entries->findNamed(name) != ArcEntryMap::None;
    if (wasReplaced || isStillThere) return {};
    return places[static_cast<size_t>(moved - entries.begin())] + item.entry.substr(moved->path.size());
}

// Copies in the tab's work folder whose entries have moved on to archives of another window than the one that gets to
// know the folder. They travel with it, without an entry: else that one would take them for files that were made beside
// its own.
void addMovedOn(const CKAVORODoc& document, TabData& closed) {
    const auto add = [&](const TabData& other) {
        for (const OpenedItem& item : other.openedItems) {
            if (IsBelow(item.file, closed.workFolder)) closed.openedItems.push_back({.file = item.file});
        }
    };
    for (const auto& tab : document.tabs()) add(*tab);
    std::ranges::for_each(document.closedCopies().archives(), add);
}

std::vector<OpenedItem> takeMovedOn(TabData& closed) {
    const auto isOwn = [](const OpenedItem& item) { return !item.entry.empty(); };
    std::vector<OpenedItem>& all = closed.openedItems;
    const auto first = std::stable_partition(all.begin(), all.end(), isOwn);
    std::vector<OpenedItem> movedOn;
    std::move(first, all.end(), std::back_inserter(movedOn));
    all.erase(first, all.end());
    return movedOn;
}

// The tab's copies for a window that has asked for them. Empty: there are none, or the disk is full, and they stay.
std::string give(CKAVORODoc& document, TabData& tab) {
    std::vector<OpenedItem> items = tab.openedItems;
    std::erase_if(items, [](const OpenedItem& item) { return item.entry.empty(); });  // what has moved on stays here
    const auto copies = std::make_shared<MovedCopies>(LeaveCopies(tab));
    if (copies->folder.empty()) return {};
    document.closedCopies().goElsewhere(items);
    // A window that has hung or closed meanwhile does not come for them.
    QTimer::singleShot(instanceTimeLimit, &document, [&document, archive = tab.path, copies] {
        NoteClosedCopies(document, archive, copies->folder);
    });
    return copies->folder;
}

// The work folders in which these archives have copies. That of an entry which has moved from one to another lies in
// the folder of the first.
std::set<std::string> foldersOf(const std::vector<std::shared_ptr<TabData>>& archives) {
    std::set<std::string> folders;
    for (const std::shared_ptr<TabData>& archive : archives) {
        if (!archive->workFolder.empty()) folders.insert(archive->workFolder);
        for (const OpenedItem& item : archive->openedItems) {
            const auto holdsIt = [&](const std::string& folder) { return IsBelow(item.file, folder); };
            if (std::ranges::any_of(folders, holdsIt)) continue;
            const std::filesystem::path laid = LaidFolder::around(item.file).path;
            if (!laid.empty()) folders.insert(laid.parent_path());
        }
    }
    return folders;
}

// No window is left that could offer what editors save from now on. A later run does when it opens the archive: each
// folder tells it of all copies there.
void leaveToLaterRun(CKAVORODoc& document) {
    const std::vector<std::shared_ptr<TabData>> all = document.closedCopies().takeAll();
    for (const std::string& folder : foldersOf(all)) {
        // What another window has there would pass for files that were made beside the entries.
        if (document.closedCopies().hasElsewhereFrom(folder)) continue;
        std::vector<TabData> archives;
        for (const std::shared_ptr<TabData>& closed : all) {
            TabData& here = archives.emplace_back();
            here.path = closed->path;
            here.stamp = closed->stamp;
            if (closed->workFolder == folder) here.workFolder = folder;
            std::ranges::copy_if(closed->openedItems, std::back_inserter(here.openedItems),
                                 [&](const OpenedItem& item) { return IsBelow(item.file, folder); });
            if (here.openedItems.empty()) archives.pop_back();
        }
        WriteCopyList(folder + listForLaterRun(), archives);
    }
    for (const std::shared_ptr<TabData>& closed : all) document.leaveCopies(*closed);
}

// What the last window of an earlier run has left in a work folder.
struct LeftCopies {
    std::string folder;
    std::vector<TabData> archives;
    std::vector<std::filesystem::path> rescuedBeside;  // new files, which their archive can still get
};

// Whether that is the archive which was closed. It may have been renamed since.
bool isSameArchive(const TabData& closed, const TabData& open) {
    if (closed.path == open.path) return true;
    return open.hadFile() && open.stamp == closed.stamp &&
           LookUpAtOnce([archive = closed.path] { return !IsThere(archive); }).value_or(false);
}

bool holdsOldCopies(const std::vector<OpenedItem>& items) {
    constexpr FileTime day = 24 * 3600 * 1'000'000'000LL;
    return std::ranges::any_of(items, [](const OpenedItem& item) {
        return item.stamp.changeTime != NoTime && Now() - item.stamp.changeTime > day;
    });
}

// Whether each file is the copy of an entry or lies beside one, as an exported picture. There may be very many.
bool haveAllPlaces(const std::vector<std::filesystem::path>& files, const std::vector<TabData>& archives) {
    std::set<std::filesystem::path> copies;
    std::map<std::filesystem::path, const TabData*> folders;  // null: entries that lay there are in two archives by now
    bool isTried = false;
    for (const TabData& archive : archives) {
        for (const OpenedItem& item : archive.openedItems) {
            copies.insert(item.file);
            const TabData*& owner = folders.try_emplace(FolderOf(item.file), &archive).first->second;
            if (owner != &archive) owner = nullptr;
            isTried |= item.way == OpenedItem::Beside;
        }
    }
    return std::ranges::all_of(files, [&](const std::filesystem::path& file) {
        if (copies.contains(file)) return true;
        std::filesystem::path above = file.parent_path();
        while (!folders.contains(above) && above.has_relative_path()) above = above.parent_path();
        const auto folder = folders.find(above);
        // A program that is tried keeps its settings there, and a database must not lose its journal.
        return folder != folders.end() && folder->second && !isTried && !IsSqliteJournal(file.native());
    });
}

// An exported document was rescued when the program started with another archive. Of an edited copy its own stamp tells
// that the archive lacks it.
std::vector<std::filesystem::path> rescuedBeside(const std::string& folder, const std::vector<TabData>& archives) {
    std::vector<std::filesystem::path> files;
    for (const std::filesystem::path& laid : FoldersIn(folder))
        std::ranges::move(LaidFolder(laid).rescued(), std::back_inserter(files));
    std::erase_if(files, [&](const std::string& file) {
        return std::ranges::any_of(archives, [&](const TabData& archive) {
            return std::ranges::find(archive.openedItems, file, &OpenedItem::file) != archive.openedItems.end();
        });
    });
    return haveAllPlaces(files, archives) ? files : std::vector<std::filesystem::path>();
}

// Whether these entries are still as they were. A site is asked when it gets the edits.
bool hasEntriesOf(const TabData& open, const std::vector<OpenedItem*>& edited) {
    const auto hasEntry = [&](const OpenedItem* item) {
        return open.entries->findNamed(item->name()) != ArcEntryMap::None;
    };
    return open.isSite() || std::ranges::all_of(edited, hasEntry);
}

// Whether the archive gets its copies: all that was saved in the folder has a place, and its own edits still have their
// entries.
bool goesIntoArchive(const LeftCopies& left, TabData& closed, const TabData& open) {
    const bool isOld = std::ranges::any_of(left.archives, holdsOldCopies, &TabData::openedItems);
    const std::vector<OpenedItem*> edited = EditedItems(closed.openedItems);
    const std::vector<std::filesystem::path> work = WorkIn(left.folder);
    // What nobody needs goes a day after its archive was closed. Whoever opens that every day would otherwise keep all
    // that he has ever opened or dragged out of it.
    const bool isUnused = edited.empty() && work.empty() && left.rescuedBeside.empty();
    if (isOld && isUnused && ProgramsUsing(left.folder).empty()) return false;
    return hasEntriesOf(open, edited) && haveAllPlaces(work, left.archives);
}

// What the last windows of earlier runs have left, and nobody has taken over since.
std::vector<LeftCopies> leftByEarlierRuns() {
    std::vector<LeftCopies> all;
    const std::string name = listForLaterRun();
    for (const std::filesystem::path& run : RunsIn(WorkPlace())) {
        for (const std::string folder : FoldersIn(run)) {
            if (!IsThere(folder + name) || IsAdopted(folder)) continue;
            std::vector<TabData> archives = ReadCopyList(folder + name);
            std::vector<std::filesystem::path> rescued = rescuedBeside(folder, archives);
            all.push_back({folder, std::move(archives), std::move(rescued)});
        }
    }
    return all;
}

void giveCopies(TabData& open, TabData& closed) {
    if (open.workFolder.empty()) open.workFolder = closed.workFolder;
    std::ranges::move(closed.openedItems, std::back_inserter(open.openedItems));
}

// This window has the folder now. Its open archives get their copies there, and it knows those of others as if it had
// closed these archives itself.
void goOnWith(CKAVORODoc& document, LeftCopies& left) {
    const auto archives = std::make_shared<std::vector<TabData>>(std::move(left.archives));
    const auto note = [&document, archives, folder = left.folder] {
        for (TabData& closed : *archives) {
            closed.entries->stamp = closed.stamp;  // by which it is known again when it has got another name
            TabData* const open = document.findTab(closed.path);
            if (open && hasEntriesOf(*open, EditedItems(closed.openedItems)))
                giveCopies(*open, closed);
            else
                document.leaveCopies(closed);
        }
        document.holdCopies(folder);
    };
    document.whenAtRest(note, [folder = left.folder] { CloseOpenedFolder(folder); });
}

// Takes over what the last window of an earlier run has left of the archive. What does not go into it any more stays
// and is rescued. False: there is nothing.
bool takeFromEarlierRuns(CKAVORODoc& document, const std::string& archive) {
    const TabData* const open = document.findTab(archive);
    bool hasSome = false;
    for (LeftCopies& left : open ? leftByEarlierRuns() : std::vector<LeftCopies>()) {
        const auto closed =
            std::ranges::find_if(left.archives, [&](const TabData& one) { return isSameArchive(one, *open); });
        if (closed == left.archives.end() || !goesIntoArchive(left, *closed, *open)) continue;
        // Of several windows that open archives with copies there only one gets them, and the others ask it.
        std::error_code ignored;
        if (!std::filesystem::remove(left.folder + listForLaterRun(), ignored)) continue;
        if (!AdoptOpenedFolder(left.folder)) continue;
        // Not before that: they would be rescued once more.
        for (const std::filesystem::path& file : left.rescuedBeside) LaidFolder::around(file).settle(file, {});
        // It may have been renamed, and whoever packs it is told of the edits.
        if (ArchivePathOf(left.folder) == closed->path) NameArchiveOf(left.folder, archive, archive);
        NameMovedCopies(closed->openedItems, closed->workFolder, archive);
        closed->path = archive;
        goOnWith(document, left);
        hasSome = true;
    }
    return hasSome;
}

}  // namespace

MovedCopies LeaveCopies(TabData& tab) {
    std::error_code trouble;
    // What came along with entries of other archives lies in the folders of these. The list of it needs one, too.
    if (tab.workFolder.empty() && !tab.openedItems.empty()) tab.workFolder = CreateTempWorkFolder("opened", trouble);
    if (tab.workFolder.empty()) return {};  // then they stay, and closing the tab asks about them
    if (!WriteCopyList(tab.workFolder + listName, {&tab, 1})) return {};
    tab.openedItems.clear();
    Descriptor held = LeaveOpenedFolder(tab.workFolder);
    return {std::exchange(tab.workFolder, {}), std::move(held)};
}

void TakeOverCopies(TabData& tab, const std::string& folder) {
    if (folder.empty() || !AdoptOpenedFolder(folder)) return;
    if (tab.workFolder.empty()) tab.workFolder = folder;
    for (TabData& other : ReadCopyList(folder + listName)) {
        tab.toldBeside.merge(other.toldBeside);
        for (OpenedItem& item : other.openedItems) {
            // Once the other window has ended, nobody else holds the folder of an archive that is closed.
            if (!IsBelow(item.file, folder)) AdoptOpenedFolder(LaidFolder::around(item.file).path.parent_path());
            tab.openedItems.push_back(std::move(item));
        }
    }
    std::error_code ignored;
    std::filesystem::remove(folder + listName, ignored);
}

void FollowMovedEntries(TabData& from, const ArcEntryMap& before, TabData& to, const std::vector<ArcName>& entries,
                        const std::vector<std::string>& places) {
    std::vector<OpenedItem> staying;
    for (OpenedItem& item : from.openedItems) {
        const std::string place = placeAfterMove(item, from, before, entries, places);
        const uint32_t now = to.entries->find(place);
        const bool isListed = now != ArcEntryMap::None;
        const bool isUnseen = to.isSite() && !isListed && !place.empty();  // in a folder that nobody has entered
        if (!isUnseen && (!isListed || to.entries->findNext(now) != ArcEntryMap::None)) {
            staying.push_back(std::move(item));
            continue;
        }
        FollowEntry(item, place);
        NameEntryOf(item.file, place, to.path);
        if (isListed)
            item.packed = (*to.entries)[now];
        else
            item.packed.size = notListed;
        item.archive = to.stamp;
        const bool isSecret = isListed && item.packed.encryption != EncryptState::None;
        if (isSecret) LaidFolder::around(item.file).makeSecret();  // the copy is as readable as the entry was before
        to.openedItems.push_back(std::move(item));
    }
    from.openedItems = std::move(staying);
}

bool FetchMovedCopies(const Instance& window, const std::vector<ArcName>& entries, TabData& from) {
    QCborArray paths;
    for (const ArcName& name : entries) paths.append(QByteArray::fromStdString(name.path));
    const QCborMap request = {
        {"request", "moved"}, {"archive", QByteArray::fromStdString(from.path)}, {"entries", paths}};
    const auto answer = RunOnWorker([&] { return AskInstance(window, request, shortTimeLimit); });
    const QByteArray folder = answer ? answer->value(QLatin1String("folder")).toByteArray() : QByteArray();
    TakeOverCopies(from, folder.toStdString());
    return !from.workFolder.empty();
}

void ReturnCopies(const Instance& window, TabData& from) {
    if (from.openedItems.empty()) return CloseOpenedFolder(std::exchange(from.workFolder, {}));
    const MovedCopies copies = LeaveCopies(from);
    const QCborMap request = {{"request", "copies"},
                              {"archive", QByteArray::fromStdString(from.path)},
                              {"folder", QByteArray::fromStdString(copies.folder)}};
    RunOnWorker([&] { return AskInstance(window, request, shortTimeLimit); });
}

std::string GiveMovedCopies(CKAVORODoc& document, const std::string& archive, const std::vector<std::string>& entries) {
    TabData* const tab = document.findTab(archive);
    if (!tab || document.operation()) return {};  // which may be asking about them
    const auto stays = [&](const OpenedItem& item) {
        const auto holdsIt = [&](const std::string& entry) { return IsWithin(item.entry, entry); };
        // What is changed in a tab of this window goes back from here.
        return item.way != OpenedItem::Opened || document.findTab(item.file) || std::ranges::none_of(entries, holdsIt);
    };
    TabData moved;
    moved.path = archive;
    std::vector<OpenedItem>& all = tab->openedItems;
    const auto first = std::stable_partition(all.begin(), all.end(), stays);
    std::move(first, all.end(), std::back_inserter(moved.openedItems));
    all.erase(first, all.end());
    const std::string folder = give(document, moved);
    std::ranges::move(moved.openedItems, std::back_inserter(all));  // those that have not gone
    return folder;
}

void HandOnClosedCopies(CKAVORODoc& document) {
    const std::vector<Instance> others = OtherInstances();
    if (others.empty()) return leaveToLaterRun(document);
    bool isSilent = false;
    for (const std::shared_ptr<TabData>& closed : document.closedCopies().takeAll()) {
        const MovedCopies copies = LeaveCopies(*closed);
        const QCborMap request = {{"request", "copies"},
                                  {"archive", QByteArray::fromStdString(closed->path)},
                                  {"folder", QByteArray::fromStdString(copies.folder)}};
        // The first one offers the edits. The others hold what has moved to archives of theirs.
        for (const Instance& other : others) {
            // When all windows close together, the other one may be asking, too.
            if (!isSilent) isSilent = !RunOnWorker([&] { return AskInstance(other, request, shortTimeLimit); });
        }
    }
}

void NoteClosedCopies(CKAVORODoc& document, const std::string& archive, const std::string& folder) {
    if (!IsThere(folder + listName)) return document.holdCopies(folder);  // somebody else has them by now
    const auto closed = std::make_shared<TabData>();
    closed->path = archive;
    TakeOverCopies(*closed, folder);  // before the other side lets go
    document.closedCopies().goElsewhere(takeMovedOn(*closed));
    const auto note = [&document, closed] {
        TabData* const open = document.findTab(closed->path);
        if (!open) return document.leaveCopies(*closed);
        giveCopies(*open, *closed);
    };
    document.whenAtRest(note, [folder] { CloseOpenedFolder(folder); });
}

void FetchClosedCopies(CKAVORODoc& document, const std::string& archive, const std::function<void()>& offer) {
    if (takeFromEarlierRuns(document, archive)) document.whenAtRest(offer);
    const QCborMap request = {{"request", "reopened"}, {"archive", QByteArray::fromStdString(archive)}};
    const auto take = [shown = QPointer(&document), archive, offer](const std::optional<QCborMap>& answer) {
        const QByteArray folder = answer ? answer->value(QLatin1String("folder")).toByteArray() : QByteArray();
        if (!shown || shown->isClosing() || folder.isEmpty()) return;
        NoteClosedCopies(*shown, archive, folder.toStdString());
        shown->whenAtRest(offer);
    };
    for (const Instance& other : OtherInstances()) AskInstance(other, request, take);
}

std::set<std::string> ArchivesToGetEdits(const ClosedCopies& closed) {
    std::set<std::string> archives;
    const auto note = [&](TabData& one, const std::vector<std::filesystem::path>& rescuedBeside) {
        const std::string archive = one.path;
        const auto isOfOne = [&](const std::filesystem::path& file) {
            return std::ranges::any_of(one.openedItems,
                                       [&](const OpenedItem& item) { return IsBelow(file, FolderOf(item.file)); });
        };
        const bool hasNone = EditedItems(one.openedItems).empty() && std::ranges::none_of(rescuedBeside, isOfOne);
        if (hasNone || LiesInWorkFolder("opened", archive)) return;
        const FileStamp now = LookUpAtOnce([archive] { return fileStamp(archive); }).value_or(FileStamp{});
        const bool isSame = now != FileStamp{} && now == one.stamp;
        if (isSame || IsFtpUrl(archive)) archives.insert(archive);  // a site is asked when it gets them
    };
    for (TabData& one : closed.archives()) note(one, {});
    for (LeftCopies& left : leftByEarlierRuns()) {
        for (TabData& one : left.archives) note(one, left.rescuedBeside);
    }
    return archives;
}

std::string GiveClosedCopies(CKAVORODoc& document, const std::string& archive) {
    TabData closed;
    closed.path = archive;
    closed.stamp = LookUpAtOnce([archive] { return fileStamp(archive); }).value_or(FileStamp{});
    document.closedCopies().takeBack(closed);
    if (!closed.workFolder.empty()) addMovedOn(document, closed);
    const std::string folder = give(document, closed);
    takeMovedOn(closed);  // they are still there when it could not be given
    if (folder.empty()) document.leaveCopies(closed);
    return folder;
}
