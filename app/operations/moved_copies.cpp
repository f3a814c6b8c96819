#include "app/operations/moved_copies.h"

#include <QByteArray>
#include <QCborArray>
#include <QDataStream>
#include <QIODevice>
#include <QPointer>
#include <QTimer>
#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "app/archiver/tab.h"
#include "app/core/application.h"
#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/document/document.h"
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
#include "common/files/whole_file.h"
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
    return "/later-" + CKAVOROApp::version().toStdString() + "-" + std::to_string(program.size) + "-" +
           std::to_string(program.writeTime) + ".laid";  // the files of some packages all have one time
}

// Both ends are the same build, so records travel as they lie in memory.
template <typename Record>
void pass(QDataStream& stream, Record& record) {
    static_assert(std::is_trivially_copyable_v<Record>);
    if (stream.device()->isWritable())
        stream.writeRawData(reinterpret_cast<const char*>(&record), sizeof record);
    else
        stream.readRawData(reinterpret_cast<char*>(&record), sizeof record);
}

void pass(QDataStream& stream, std::string& text) {
    QByteArray bytes = QByteArray::fromStdString(text);
    if (stream.device()->isWritable())
        stream << bytes;
    else
        stream >> bytes;
    text = bytes.toStdString();
}

void pass(QDataStream& stream, ArcFile& file) {
    const auto passAll = [&](auto&... fields) { (pass(stream, fields), ...); };
    passAll(file.path, file.type, file.tarKind, file.headerKind, file.container, file.size, file.dataOffset,
            file.isEmpty, file.isPlain, file.namesCodePage, file.stamp, file.access);
}

void pass(QDataStream& stream, std::map<std::string, FileTime>& times) {
    std::vector<std::pair<std::string, FileTime>> rows(times.begin(), times.end());
    auto count = static_cast<uint32_t>(rows.size());
    pass(stream, count);
    rows.resize(count);
    for (auto& [file, time] : rows) {
        pass(stream, file);
        pass(stream, time);
    }
    times.insert(rows.begin(), rows.end());
}

void pass(QDataStream& stream, OpenedItem& item) {
    pass(stream, item.entry);
    pass(stream, item.file);
    pass(stream, item.stamp);
    pass(stream, item.archive);
    pass(stream, item.offered);
    pass(stream, item.packed);
    pass(stream, item.way);
    pass(stream, item.isRefused);
    pass(stream, item.isKnownMissing);
    auto older = static_cast<uint8_t>(item.older.size());
    pass(stream, older);
    item.older.resize(older);
    for (std::shared_ptr<OlderCopy>& one : item.older) {
        if (!one) one = std::make_shared<OlderCopy>();
        pass(stream, one->archive);
        pass(stream, one->item);
    }
}

bool writeList(TabData& tab, const std::string& file) {
    std::error_code trouble;
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    pass(stream, tab.stamp);
    pass(stream, tab.toldBeside);
    for (OpenedItem& item : tab.openedItems) pass(stream, item);
    return WriteFileOrFolder(file, bytes.toStdString(), trouble);
}

// Adds what the list names to the tab's. Gives the state of the archive at that time.
FileStamp readList(TabData& tab, const std::string& file) {
    std::error_code ignored;  // without the list everything counts as made beside the entries
    const std::string list = ReadWholeFile(file, SIZE_MAX, ignored).value_or("");
    QDataStream stream(QByteArray::fromStdString(list));
    FileStamp archive;
    if (!stream.atEnd()) pass(stream, archive);
    if (!stream.atEnd()) pass(stream, tab.toldBeside);
    while (!stream.atEnd()) {
        OpenedItem item;
        pass(stream, item);
        if (stream.status() != QDataStream::Ok) break;
        tab.openedItems.push_back(std::move(item));
    }
    return archive;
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
    for (const auto& tab : document.tabs()) {
        for (const OpenedItem& item : tab->openedItems) {
            if (IsBelow(item.file, closed.workFolder)) closed.openedItems.push_back({.file = item.file});
        }
    }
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
    const std::vector<OpenedItem> items = tab.openedItems;
    const auto copies = std::make_shared<MovedCopies>(LeaveCopies(tab));
    if (copies->folder.empty()) return {};
    document.closedCopies().goElsewhere(items);
    // A window that has hung or closed meanwhile does not come for them.
    QTimer::singleShot(instanceTimeLimit, &document, [&document, archive = tab.path, copies] {
        NoteClosedCopies(document, archive, copies->folder);
    });
    return copies->folder;
}

// No window is left that could offer what editors save from now on. A later run does when it opens the archive.
void leaveToLaterRun(CKAVORODoc& document) {
    const std::vector<std::shared_ptr<TabData>> all = document.closedCopies().takeAll();
    for (const std::shared_ptr<TabData>& closed : all) {
        // A copy whose entry has moved on to another archive would pass for a file that was made beside the entries.
        const auto hasCopyHere = [&](const std::shared_ptr<TabData>& other) {
            const auto isHere = [&](const OpenedItem& item) { return IsBelow(item.file, closed->workFolder); };
            return other != closed && std::ranges::any_of(other->openedItems, isHere);
        };
        if (closed->workFolder.empty() || document.closedCopies().hasElsewhereFrom(closed->workFolder)) continue;
        if (std::ranges::none_of(all, hasCopyHere)) writeList(*closed, closed->workFolder + listForLaterRun());
    }
    for (const std::shared_ptr<TabData>& closed : all) document.leaveCopies(*closed);
}

struct LeftCopies {
    std::string folder;
    FileStamp archive;  // when it was closed
    std::vector<OpenedItem> items;
    std::vector<std::filesystem::path> rescuedBeside;  // new files, which the archive can still get
};

// Whether these are copies of that archive, which may have been renamed since.
bool areOfArchive(const LeftCopies& left, const TabData& open) {
    const std::string archive = ArchivePathOf(left.folder);
    if (archive == open.path) return true;
    return open.hadFile() && open.stamp == left.archive &&
           LookUpAtOnce([archive] { return !IsThere(archive); }).value_or(false);
}

bool holdsOldCopies(const std::vector<OpenedItem>& items) {
    constexpr FileTime day = 24 * 3600 * 1'000'000'000LL;
    return std::ranges::any_of(items, [](const OpenedItem& item) {
        return item.stamp.changeTime != NoTime && Now() - item.stamp.changeTime > day;
    });
}

// Whether each file is the copy of an entry or lies beside one, as an exported picture. There may be very many.
bool haveAllPlaces(const std::vector<std::filesystem::path>& files, const std::vector<OpenedItem>& items) {
    // A program that is tried keeps its settings there, and a database must not lose its journal.
    const bool isTried = std::ranges::find(items, OpenedItem::Beside, &OpenedItem::way) != items.end();
    std::set<std::filesystem::path> copies, folders;
    for (const OpenedItem& item : items) {
        copies.insert(item.file);
        folders.insert(std::filesystem::path(item.file).parent_path());
    }
    return std::ranges::all_of(files, [&](const std::filesystem::path& file) {
        if (copies.contains(file)) return true;
        std::filesystem::path above = file.parent_path();
        while (!folders.contains(above) && above.has_relative_path()) above = above.parent_path();
        return above.has_relative_path() && !isTried && !IsSqliteJournal(file.native());
    });
}

// An exported document was rescued when the program started with another archive. Of an edited copy its own stamp tells
// that the archive lacks it.
std::vector<std::filesystem::path> rescuedBeside(const std::string& folder, const std::vector<OpenedItem>& items) {
    std::vector<std::filesystem::path> files;
    for (const std::filesystem::path& laid : FoldersIn(folder))
        std::ranges::move(LaidFolder(laid).rescued(), std::back_inserter(files));
    std::erase_if(files, [&](const std::string& file) {
        return std::ranges::find(items, file, &OpenedItem::file) != items.end();
    });
    return haveAllPlaces(files, items) ? files : std::vector<std::filesystem::path>();
}

// Whether all that was saved there belongs to entries that are still as they were, or lies beside them. A site is asked
// when it gets them.
bool goesIntoArchive(LeftCopies& left, const TabData& open) {
    const bool isOld = holdsOldCopies(left.items);
    const std::vector<OpenedItem*> edited = EditedItems(left.items);
    const std::vector<std::filesystem::path> work = WorkIn(left.folder);
    // What nobody needs goes a day after its archive was closed. Whoever opens that every day would otherwise keep all
    // that he has ever opened or dragged out of it.
    const bool isUnused = edited.empty() && work.empty() && left.rescuedBeside.empty();
    if (isOld && isUnused && ProgramsUsing(left.folder).empty()) return false;
    const auto hasNoEntry = [&](const OpenedItem* item) {
        return !open.isSite() && open.entries->findNamed(item->name()) == ArcEntryMap::None;
    };
    return std::ranges::none_of(edited, hasNoEntry) && haveAllPlaces(work, left.items);
}

// What the last windows of earlier runs have left, and nobody has taken over since.
std::vector<LeftCopies> leftByEarlierRuns() {
    std::vector<LeftCopies> all;
    const std::string name = listForLaterRun();
    for (const std::filesystem::path& run : RunsIn(WorkPlace())) {
        for (const std::string folder : FoldersIn(run)) {
            if (!IsThere(folder + name) || IsAdopted(folder)) continue;
            TabData left;
            const FileStamp archive = readList(left, folder + name);
            std::vector<std::filesystem::path> rescued = rescuedBeside(folder, left.openedItems);
            all.push_back({folder, archive, std::move(left.openedItems), std::move(rescued)});
        }
    }
    return all;
}

// Takes over what the last window of an earlier run has left of the archive. What does not go into it any more stays
// and is rescued. False: there is nothing.
bool takeFromEarlierRuns(CKAVORODoc& document, const std::string& archive) {
    const TabData* const open = document.findTab(archive);
    bool hasSome = false;
    for (LeftCopies& left : open ? leftByEarlierRuns() : std::vector<LeftCopies>()) {
        const std::string& folder = left.folder;
        if (!areOfArchive(left, *open) || !goesIntoArchive(left, *open)) continue;
        // Of several windows that open the archive now only one gets them.
        std::error_code taken;
        std::filesystem::rename(folder + listForLaterRun(), folder + listName, taken);
        if (taken) continue;
        NameArchiveOf(folder, archive, archive);  // it may have been renamed
        NoteClosedCopies(document, archive, folder);
        // Not before that: it would be rescued once more.
        for (const std::filesystem::path& file : left.rescuedBeside) LaidFolder::around(file).settle(file, {});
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
    if (!writeList(tab, tab.workFolder + listName)) return {};
    tab.openedItems.clear();
    Descriptor held = LeaveOpenedFolder(tab.workFolder);
    return {std::exchange(tab.workFolder, {}), std::move(held)};
}

void TakeOverCopies(TabData& tab, const std::string& folder) {
    if (folder.empty() || !AdoptOpenedFolder(folder)) return;
    if (tab.workFolder.empty()) tab.workFolder = folder;
    const size_t known = tab.openedItems.size();
    readList(tab, folder + listName);
    // Once the other window has ended, nobody else holds the folder of an archive that is closed.
    for (const OpenedItem& item : std::span(tab.openedItems).subspan(known)) {
        if (!IsBelow(item.file, folder)) AdoptOpenedFolder(LaidFolder::around(item.file).path.parent_path());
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
        if (open->workFolder.empty()) open->workFolder = closed->workFolder;
        std::ranges::move(closed->openedItems, std::back_inserter(open->openedItems));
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

std::set<std::string> ArchivesToGetEdits() {
    std::set<std::string> archives;
    for (LeftCopies& left : leftByEarlierRuns()) {
        const std::string archive = ArchivePathOf(left.folder);
        const bool hasNone = EditedItems(left.items).empty() && left.rescuedBeside.empty();
        if (hasNone || LiesInWorkFolder("opened", archive)) continue;
        const FileStamp now = LookUpAtOnce([archive] { return fileStamp(archive); }).value_or(FileStamp{});
        const bool isSame = now != FileStamp{} && now == left.archive;
        if (isSame || IsFtpUrl(archive)) archives.insert(archive);  // a site is asked when it gets them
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
