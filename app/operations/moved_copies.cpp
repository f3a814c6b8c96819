#include "app/operations/moved_copies.h"

#include <QByteArray>
#include <QCborArray>
#include <QPointer>
#include <QTimer>
#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <iterator>
#include <memory>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "app/archiver/arc.h"
#include "app/archiver/operation.h"
#include "app/archiver/tab.h"
#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/document/document.h"
#include "app/document/tab_work.h"
#include "app/operations/copy_list.h"
#include "app/operations/later_runs.h"
#include "app/operations/site_copies.h"
#include "app/operations/work_copies.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/files/work_folders.h"
#include "common/instances/instances.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace {

constexpr const char* listName = "/items.laid";  // a record of ours, not what an editor has saved there
constexpr int shortTimeLimit = 1000;             // milliseconds; the user sees a window that waits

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

// Copies of other archives that lie among those of the tab, whichever window has them: entries have moved on from its
// archive, or have come from another one while others that were opened together with them stayed there. They travel
// with the tab, without an entry: else the window that gets it would take them for files that were made beside its own.
void addMovedOn(const CKAVORODoc& document, TabData& closed) {
    std::set<std::string> folders;
    if (!closed.workFolder.empty()) folders.insert(closed.workFolder);
    std::string last;  // a large copy has very many items in one folder
    for (const OpenedItem& item : closed.openedItems) {
        if (!last.empty() && IsBelow(item.file, last)) continue;
        last = LaidFolder::around(item.file).path;
        if (!last.empty()) folders.insert(last);
    }
    const auto add = [&](const std::string& copy) {
        const auto holdsIt = [&](const std::string& folder) { return IsBelow(copy, folder); };
        if (std::ranges::any_of(folders, holdsIt)) closed.openedItems.push_back({.file = copy});
    };
    for (const auto& tab : document.tabs()) {
        if (tab.get() != &closed) std::ranges::for_each(tab->openedItems, add, &OpenedItem::file);
    }
    for (const TabData& other : document.closedCopies().archives())
        std::ranges::for_each(other.openedItems, add, &OpenedItem::file);
    std::ranges::for_each(document.closedCopies().elsewhere(), add);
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

// The window that gave the folder goes on with those. It may be this one, where nobody has come for the folder.
void noteMovedOn(CKAVORODoc& document, TabData& closed) {
    std::vector<OpenedItem> movedOn = takeMovedOn(closed);
    std::erase_if(movedOn, [&](const OpenedItem& item) {
        const auto isOpened = [&](const auto& tab) {
            return std::ranges::find(tab->openedItems, item.file, &OpenedItem::file) != tab->openedItems.end();
        };
        return document.closedCopies().has(item.file) || std::ranges::any_of(document.tabs(), isOpened);
    });
    document.closedCopies().goElsewhere(movedOn);
}

// The tab's copies for a window that has asked for them. Empty: there are none, or the disk is full, and they stay.
std::string give(CKAVORODoc& document, TabData& tab) {
    const std::vector<OpenedItem> items = tab.openedItems;
    const auto copies = std::make_shared<MovedCopies>(LeaveCopies(document, tab));
    if (copies->folder.empty()) return {};
    document.closedCopies().goElsewhere(items);
    // A window that has hung or closed meanwhile does not come for them.
    QTimer::singleShot(instanceTimeLimit, &document, [&document, archive = tab.path, copies] {
        NoteClosedCopies(document, archive, copies->folder);
    });
    return copies->folder;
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

MovedCopies LeaveCopies(const CKAVORODoc& document, TabData& tab) {
    addMovedOn(document, tab);
    MovedCopies copies = LeaveCopies(tab);
    takeMovedOn(tab);  // they are still there when the disk is full
    return copies;
}

void TakeOverCopies(CKAVORODoc& document, TabData& tab, const std::string& folder) {
    TakeOverCopies(tab, folder);
    noteMovedOn(document, tab);
    document.closedCopies().comeBack(tab.openedItems);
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

bool FetchMovedCopies(CKAVORODoc& document, const Instance& window, const std::vector<ArcName>& entries,
                      TabData& from) {
    QCborArray paths;
    for (const ArcName& name : entries) paths.append(QByteArray::fromStdString(name.path));
    const QCborMap request = {
        {"request", "moved"}, {"archive", QByteArray::fromStdString(from.path)}, {"entries", paths}};
    const auto answer = RunOnWorker([&] { return AskInstance(window, request, shortTimeLimit); });
    const QByteArray folder = answer ? answer->value(QLatin1String("folder")).toByteArray() : QByteArray();
    TakeOverCopies(document, from, folder.toStdString());
    return !from.workFolder.empty();
}

void ReturnCopies(CKAVORODoc& document, const Instance& window, TabData& from) {
    if (from.openedItems.empty()) return CloseOpenedFolder(std::exchange(from.workFolder, {}));
    document.closedCopies().goElsewhere(from.openedItems);  // they may lie among those that have moved on
    const MovedCopies copies = LeaveCopies(from);
    const QCborMap request = {{"request", "copies"},
                              {"archive", QByteArray::fromStdString(from.path)},
                              {"folder", QByteArray::fromStdString(copies.folder)}};
    RunOnWorker([&] { return AskInstance(window, request, shortTimeLimit); });
}

void FollowInOtherWindows(CKAVORODoc& document, const ArcFile& source, const ArcEntryMap& before, TabData& to,
                          const std::vector<ArcName>& entries, const std::vector<std::string>& places,
                          ArcOperation& operation) {
    if (source.type == ArchiveTypeCode::Ftp) return;
    for (const Instance& other : OtherInstances()) {
        TabData from;
        static_cast<ArcFile&>(from) = source;
        if (!FetchMovedCopies(document, other, entries, from)) continue;
        const bool isLeft = IsThere(from.path);  // it goes with its last entry
        if (!isLeft || GetArc().ReadArchiveList(from, operation, from.entries) == ArcDone)
            FollowMovedEntries(from, before, to, entries, places);
        ReturnCopies(document, other, from);
    }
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

namespace {

// The copies of a closed archive, which a window has left there. With its state it is known again when it has got
// another name.
std::shared_ptr<TabData> takeOverClosed(CKAVORODoc& document, const std::string& archive, const std::string& folder) {
    const auto closed = std::make_shared<TabData>();
    closed->path = archive;
    for (const TabData& left : ReadCopyList(folder + listName)) closed->entries->stamp = left.stamp;
    TakeOverCopies(*closed, folder);
    noteMovedOn(document, *closed);
    return closed;
}

}  // namespace

void HandOnClosedCopies(CKAVORODoc& document) {
    const std::vector<Instance> others = OtherInstances();
    if (others.empty()) return LeaveToLaterRun(document);
    bool isSilent = false;
    for (const std::shared_ptr<TabData>& closed : document.closedCopies().takeAll()) {
        const MovedCopies copies = LeaveCopies(document, *closed);
        const QCborMap request = {{"request", "copies"},
                                  {"archive", QByteArray::fromStdString(closed->path)},
                                  {"folder", QByteArray::fromStdString(copies.folder)}};
        // The first one offers the edits. The others hold what has moved to archives of theirs.
        for (const Instance& other : others) {
            // When all windows close together, the other one may be asking, too.
            if (!isSilent) isSilent = !RunOnWorker([&] { return AskInstance(other, request, shortTimeLimit); });
        }
        if (copies.folder.empty() || !IsThere(copies.folder + listName)) continue;
        // Nobody has come for them: the others close, too.
        document.leaveCopies(*takeOverClosed(document, closed->path, copies.folder));
    }
    LeaveToLaterRun(document);
}

void NoteClosedCopies(CKAVORODoc& document, const std::string& archive, const std::string& folder) {
    if (!IsThere(folder + listName)) return document.holdCopies(folder);                // somebody else has them by now
    const std::shared_ptr<TabData> closed = takeOverClosed(document, archive, folder);  // before the other side lets go
    const auto note = [&document, closed] {
        TabData* const open = document.findTab(closed->path);
        if (!open) return document.leaveCopies(*closed);
        document.giveCopies(*open, *closed);
        OfferRescued(document, *open);
    };
    document.whenAtRest(note, [&document, closed] { document.leaveCopies(*closed); });
}

void FetchClosedCopies(CKAVORODoc& document, const std::string& archive, const std::function<void()>& offer) {
    if (const TabData* const open = document.findTab(archive)) OfferRescued(document, *open);  // closed in this window
    if (TakeFromEarlierRuns(document, archive)) document.whenAtRest(offer);
    const QCborMap request = {{"request", "reopened"}, {"archive", QByteArray::fromStdString(archive)}};
    const auto take = [shown = QPointer(&document), archive, offer](const std::optional<QCborMap>& answer) {
        const QByteArray folder = answer ? answer->value(QLatin1String("folder")).toByteArray() : QByteArray();
        if (!shown || shown->isClosing() || folder.isEmpty()) return;
        NoteClosedCopies(*shown, archive, folder.toStdString());
        shown->whenAtRest(offer);
    };
    for (const Instance& other : OtherInstances()) AskInstance(other, request, take);
}

std::string GiveClosedCopies(CKAVORODoc& document, const std::string& archive) {
    TabData closed;
    closed.path = archive;
    closed.stamp = LookUpAtOnce([archive] { return fileStamp(archive); }).value_or(FileStamp{});
    document.closedCopies().takeBack(closed);
    const std::string folder = give(document, closed);
    if (folder.empty()) document.leaveCopies(closed);
    return folder;
}
