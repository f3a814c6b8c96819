#include "app/operations/later_runs.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <system_error>
#include <utility>
#include <vector>

#include "app/archiver/operation.h"
#include "app/archiver/tab.h"
#include "app/core/application.h"
#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/document/document.h"
#include "app/document/tab_work.h"
#include "app/document/work_archives.h"
#include "app/operations/copy_list.h"
#include "common/base/descriptor.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/files/run_folders.h"
#include "common/files/sqlite_files.h"
#include "common/files/told_entries.h"
#include "common/files/work_folders.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

// The same list for a later run. Another build of the program, which may know other records, looks for another name.
std::string listForLaterRun() {
    const FileStamp program = fileStamp("/proc/self/exe");
    const std::string build = CKAVOROApp::version().toStdString() + "-" + std::to_string(program.size) + "-" +
                              std::to_string(program.writeTime);  // the files of some packages all have one time
    return std::string("/") + ListForLaterRun + build + ".laid";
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

// What the last window of an earlier run has left in a work folder.
struct LeftCopies {
    std::string folder;
    std::vector<TabData> archives;
};

// Whether that is the archive which was closed. It may have been renamed since.
bool isSameArchive(const TabData& closed, const TabData& open) {
    if (closed.path == open.path) return true;
    return open.hadFile() && open.stamp == closed.stamp && HasOnlyNewPath(closed.path, open.path);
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
        const bool isOthersJournal = IsSqliteJournal(file.native()) && !copies.contains(DatabaseBeside(file));
        return folder != folders.end() && folder->second && !isTried && !isOthersJournal;
    });
}

std::set<std::filesystem::path> laidFoldersOf(const std::vector<OpenedItem>& items) {
    std::set<std::filesystem::path> all;
    std::string last;  // a large copy has very many items in one folder
    for (const OpenedItem& item : items) {
        if (!last.empty() && IsBelow(item.file, last)) continue;
        last = LaidFolder::around(item.file).path;
        if (!last.empty()) all.insert(last);
    }
    return all;
}

// An exported document was rescued when the program started with another archive, and its own can still get it. Of an
// edited copy its own stamp tells that the archive lacks it. Where one of the `others` has copies, too, nobody knows
// whose it is: it would be rescued again and again.
std::vector<std::filesystem::path> rescuedBeside(const std::vector<OpenedItem>& items,
                                                 const std::vector<TabData>& others) {
    std::set<std::filesystem::path> folders = laidFoldersOf(items);
    for (const TabData& other : others) {
        if (&other.openedItems == &items) continue;
        for (const std::filesystem::path& shared : laidFoldersOf(other.openedItems)) folders.erase(shared);
    }
    std::vector<std::filesystem::path> files;
    for (const std::filesystem::path& laid : folders)
        std::ranges::move(LaidFolder(laid).rescued(), std::back_inserter(files));
    std::erase_if(files, [&](const std::string& file) {
        return std::ranges::find(items, file, &OpenedItem::file) != items.end();
    });
    if (files.empty()) return files;
    std::vector<TabData> own(1);
    own.front().openedItems = items;
    return haveAllPlaces(files, own) ? files : std::vector<std::filesystem::path>();
}

// Whether the edited entries are still as they were. The user may have deleted one himself before he closed the
// archive: he is asked about it as if that were still open. A site is asked when it gets the edits.
bool hasEntriesOf(const TabData& open, TabData& closed) {
    const auto hasEntry = [&](const OpenedItem* item) {
        return open.entries->findNamed(item->name()) != ArcEntryMap::None;
    };
    return open.isSite() || open.stamp == closed.stamp ||
           std::ranges::all_of(EditedItems(closed.openedItems), hasEntry);
}

// Whether the archive gets its copies: all that was saved in the folder has a place, and its own edits still have their
// entries.
bool goesIntoArchive(const LeftCopies& left, TabData& closed, const TabData& open) {
    const bool isOld = std::ranges::any_of(left.archives, holdsOldCopies, &TabData::openedItems);
    const std::vector<OpenedItem*> edited = EditedItems(closed.openedItems);
    const std::vector<std::filesystem::path> work = WorkIn(left.folder);
    // What nobody needs goes a day after its archive was closed. Whoever opens that every day would otherwise keep all
    // that he has ever opened or dragged out of it.
    const bool isUnused = edited.empty() && work.empty() && rescuedBeside(closed.openedItems, left.archives).empty();
    if (isOld && isUnused && ProgramsUsing(left.folder).empty()) return false;
    return hasEntriesOf(open, closed) && haveAllPlaces(work, left.archives);
}

// Whether the archive is as it was when it was closed. Then it asks about its edits when somebody opens it.
bool asksWhenOpened(const TabData& closed) {
    if (LiesInWorkFolder("opened", closed.path)) return false;
    if (IsFtpUrl(closed.path)) return true;  // a site is asked when it gets them
    const FileStamp now = LookUpAtOnce([archive = closed.path] { return fileStamp(archive); }).value_or(FileStamp{});
    return now != FileStamp{} && now == closed.stamp;
}

// The copies in the work folder of a run that was killed, as the records there tell them. Nothing unless the archive
// has all their entries as they were: who takes over some of a folder's copies would leave the others to nobody.
std::vector<OpenedItem> copiesFromRecords(const std::string& folder, const TabData& open) {
    std::vector<OpenedItem> items;
    for (const std::filesystem::path& one : FoldersIn(folder)) {
        const LaidFolder laid(one);
        if (laid.isSecret()) return {};
        for (const auto& [file, last] : laid.laid()) {
            const FileStamp now = fileStamp(file);
            if (now == FileStamp{}) continue;
            const uint32_t entry = open.entries->find(EntryPathOf(file));
            if (entry == ArcEntryMap::None || !ArchiveOfMoved(file).empty()) return {};
            const bool isRescuedEdit = last.isRescued && last.crcBefore != last.crc;
            const std::optional<uint32_t> crc = isRescuedEdit ? last.crcBefore : last.crc;
            const ArcEntry& packed = (*open.entries)[entry];
            if (!crc || packed.crc != *crc) return {};        // nor is it known for formats without such a sum
            if (now.size == 0 && packed.size > 0) return {};  // lost with the power, and perhaps never edited
            const LaidState asPacked = isRescuedEdit ? LaidState() : last;  // an empty one makes work of the file
            items.push_back({.entry = open.entries->path(entry),
                             .file = file,
                             .stamp = asPacked,
                             .archive = open.stamp,
                             .packed = packed});
        }
    }
    return items;
}

// A run that was killed, as by an empty battery, could leave no list. The archive gets one when it is opened, so that
// it asks about its edits as after any other end.
void listCopiesOfKilledRuns(const TabData& open) {
    const std::string name = listForLaterRun();
    for (const std::filesystem::path& run : RunsIn(WorkPlace())) {
        Descriptor lock;  // nobody else looks after the run while it is held
        if (!HasLockFile(run) || !IsRunOver(run, lock)) continue;
        for (const std::string folder : FoldersIn(run)) {
            if (ArchivePathOf(folder) != open.path || IsThere(folder + name) || IsAdopted(folder)) continue;
            std::vector<TabData> archives(1);
            TabData& closed = archives.front();
            closed.path = open.path;
            closed.stamp = open.stamp;
            closed.workFolder = folder;
            closed.openedItems = copiesFromRecords(folder, open);
            // Else the user would hear that this archive asks about edits which are only rescued.
            if (closed.openedItems.empty() || !haveAllPlaces(WorkIn(folder), archives)) continue;
            if (!ClosedAt(folder)) MarkClosed(folder);
            WriteCopyList(folder + name, archives);
        }
    }
}

// What the last windows of earlier runs have left, and nobody has taken over since.
std::vector<LeftCopies> leftByEarlierRuns() {
    std::vector<LeftCopies> all;
    const std::string name = listForLaterRun();
    for (const std::filesystem::path& run : RunsIn(WorkPlace())) {
        for (const std::string folder : FoldersIn(run)) {
            if (!IsThere(folder + name) || IsAdopted(folder)) continue;
            all.push_back({folder, ReadCopyList(folder + name)});
        }
    }
    return all;
}

// This window has the folder now. Its open archives get their copies there, and it knows those of others as if it had
// closed these archives itself.
void goOnWith(CKAVORODoc& document, LeftCopies& left) {
    const auto archives = std::make_shared<std::vector<TabData>>(std::move(left.archives));
    // By that it is known again when it has got another name.
    for (TabData& closed : *archives) closed.entries->stamp = closed.stamp;
    const auto note = [&document, archives, folder = left.folder] {
        for (TabData& closed : *archives) {
            TabData* const open = document.findTab(closed.path);
            if (open && hasEntriesOf(*open, closed))
                document.giveCopies(*open, closed);
            else
                document.leaveCopies(closed);
        }
        document.holdCopies(folder);
        for (const TabData& closed : *archives) {
            if (const TabData* const open = document.findTab(closed.path)) OfferRescued(document, *open);
        }
    };
    document.whenAtRest(note, [&document, archives] {
        for (TabData& closed : *archives) document.leaveCopies(closed);
    });
}

}  // namespace

void LeaveUnasked(CKAVORODoc& document) {
    // When the display goes, the question about an edit may be open. Other work may be in the middle of a copy.
    const ArcOperation* const operation = document.operation();
    if (operation && operation->kind != OperationKind::WriteBack) return;
    for (const std::shared_ptr<TabData>& tab : document.tabs()) {
        // Nobody will open an archive in a work folder again. Edits from inside another one reach it only through that.
        if (HasNoOwnPlace(tab->path) || !InnerTabs(document, *tab).empty()) continue;
        for (OpenedItem& item : tab->openedItems) item.offered = NoTime;  // the end has perhaps closed the question
        document.leaveAllCopies(*tab, false);                             // the others may have left theirs already
    }
}

void LeaveToLaterRun(CKAVORODoc& document) {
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

void OfferRescued(const CKAVORODoc& document, const TabData& open) {
    for (const std::filesystem::path& file : rescuedBeside(open.openedItems, document.closedCopies().archives()))
        LaidFolder::around(file).settle(file, {});
}

bool TakeFromEarlierRuns(CKAVORODoc& document, const std::string& archive) {
    bool hasSome = false;
    if (const TabData* const open = document.findTab(archive)) listCopiesOfKilledRuns(*open);
    for (LeftCopies& left : document.findTab(archive) ? leftByEarlierRuns() : std::vector<LeftCopies>()) {
        // Something that had to wait until now may have closed the tab.
        const TabData* const open = document.findTab(archive);
        if (!open) break;
        const auto closed =
            std::ranges::find_if(left.archives, [&](const TabData& one) { return isSameArchive(one, *open); });
        if (closed == left.archives.end() || !goesIntoArchive(left, *closed, *open)) continue;
        // Of several windows that open archives with copies there only one gets them, and the others ask it.
        std::error_code ignored;
        if (!std::filesystem::remove(left.folder + listForLaterRun(), ignored)) continue;
        if (!AdoptOpenedFolder(left.folder)) continue;
        // It may have been renamed, and whoever packs it is told of the edits.
        if (ArchivePathOf(left.folder) == closed->path) NameArchiveOf(left.folder, archive, archive);
        NameMovedCopies(closed->openedItems, closed->workFolder, archive);
        closed->path = archive;
        goOnWith(document, left);
        hasSome = true;
    }
    return hasSome;
}

std::set<std::filesystem::path> EditsThatWait(const std::set<std::filesystem::path>& closedHere,
                                              const std::set<std::string>& open) {
    std::set<std::filesystem::path> waiting;
    const auto addTold = [](const std::set<std::filesystem::path>& folders, std::set<std::filesystem::path>& files) {
        for (const std::filesystem::path& folder : folders) {
            const LaidFolder laid(folder);
            if (!laid.isSecret()) std::ranges::copy(laid.savedSinceRescue(), std::inserter(files, files.end()));
        }
    };
    addTold(closedHere, waiting);
    const auto asks = [&](const TabData& closed) { return !open.contains(closed.path) && asksWhenOpened(closed); };
    for (const LeftCopies& left : leftByEarlierRuns()) {
        std::set<std::filesystem::path> files;
        for (const TabData& archive : left.archives) addTold(laidFoldersOf(archive.openedItems), files);
        if (!files.empty() && std::ranges::all_of(left.archives, asks)) waiting.merge(files);
    }
    return waiting;
}

std::set<std::string> ArchivesToGetEdits(const ClosedCopies& closed) {
    std::set<std::string> archives;
    // A decrypted copy goes as soon as it has been rescued and no editor shows it any more.
    const auto mayWait = [](const std::filesystem::path& file) { return !LaidFolder::around(file).isSecret(); };
    const auto note = [&](TabData& one, const std::vector<TabData>& others) {
        const std::vector<OpenedItem*> edited = EditedItems(one.openedItems);
        const bool hasNone = std::ranges::none_of(edited, mayWait, &OpenedItem::file) &&
                             std::ranges::none_of(rescuedBeside(one.openedItems, others), mayWait);
        if (!hasNone && asksWhenOpened(one)) archives.insert(one.path);
    };
    std::vector<TabData> here = closed.archives();
    for (TabData& one : here) note(one, here);
    for (LeftCopies& left : leftByEarlierRuns()) {
        for (TabData& one : left.archives) note(one, left.archives);
    }
    return archives;
}
