/*
 * Deletes entries from a tab's archive once the user has agreed. If a folder is among them and the
 * archive has changed since it was listed, the listing is refreshed first and the names are
 * narrowed to what the user could see. After the engine has succeeded, files taken out of the
 * deleted entries are disowned and the selection moves on to the next entry.
 */
#include "app/operations/delete_entries.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/named_entries.h"
#include "app/operations/selection_stays.h"
#include "app/views/columns.h"
#include "common/files/fresh_stamp.h"
#include "common/files/opened_folders.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"

namespace {

// The engine deletes an archive whose format cannot be empty together with its last entry.
bool goesWithLastEntry(const ArcCommand& command) {
    using enum ArchiveTypeCode;
    const bool isZip = command.type == Zip && std::ranges::find(command.switches, "-stl") != command.switches.end();
    return isZip || command.type == Lzh || command.type == Cab || command.type == CabSfx || command.type == Rar;
}

// Tells whether nothing would be left. An entry counts as covered when it is named itself or lies
// below a named folder. With "docs" at 0, "docs/a" below it and "b" at the top, deleting the tree
// "docs" covers the first two, but "b" makes the answer false.
bool coversEverything(const std::vector<ArcName>& names, const ArcEntryMap& entries) {
    std::unordered_set<uint32_t> files, folders;
    for (const ArcName& name : names) {
        // The two sets hold different numbers: folders are positions in the listing, files are
        // indexes in the archive.
        if (name.kind == ArcName::Tree)
            folders.insert(entries.findFolder(name.path));
        else
            files.insert(name.index);
    }
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        // A made-up entry has no record in the archive, so it cannot be what remains.
        if (entries[entry].archiveIndex == MadeUpEntry || files.contains(entries[entry].archiveIndex)) continue;
        // The climb starts at the entry itself, so the record of a named folder is covered too.
        uint32_t above = entry;
        while (above != ArcEntryMap::None && !folders.contains(above)) above = entries[above].parent;
        if (above == ArcEntryMap::None) return false;
    }
    return true;
}

// Who deletes a folder means what was listed in it. What others have put there since then stays. True: there is some.
// No names are left where the user has been told that nothing will be deleted.
bool keepWhatHasCome(CKAVORODoc& document, QWidget* owner, TabData& tab, std::vector<ArcName>& names,
                     RunningOperation& running) {
    const auto isFolder = [](const ArcName& name) { return name.kind == ArcName::Tree; };
    if (tab.isSite() || std::ranges::none_of(names, isFolder)) return false;
    const FileStamp now = RunOnWorker([&] { return FreshFileStamp(tab.path); }, &running.cancel);
    // An empty stamp is treated like an unchanged one, and the names stay as they were given.
    if (now == tab.stamp || now == FileStamp{}) return false;
    // Folders must be expanded before the refresh, which can replace the listing that the user
    // saw.
    const std::vector<ArcName> listed = EachEntryOf(*tab.entries, names);
    // Emptying names here makes the early return below leave none, and DeleteEntries then skips
    // the engine.
    std::vector<ArcName> chosen = std::exchange(names, {});
    if (!document.refresh(tab, running) || !FindEntriesAgain(owner, *tab.entries, NamedFor::Changing, chosen))
        return false;
    names = StillThere(*tab.entries, listed);
    // If a folder showed two files and a third has come, two names stand against three, and the
    // answer is true.
    return names.size() < EachEntryOf(*tab.entries, chosen).size();
}

void disownTakenFiles(const TabData& tab, const std::vector<ArcName>& deleted) {
    if (tab.workFolder.empty()) return;
    std::unordered_set<std::string> gone, kept;
    for (const ArcName& name : EachEntryOf(*tab.entries, deleted)) gone.insert(name.path);
    // Files that were opened from other entries remain the application's own.
    for (const OpenedItem& item : tab.openedItems) {
        if (!gone.contains(item.entry)) kept.insert(item.file);
    }
    RunOnWorker([&kept, folder = tab.workFolder] { DisownTakenFiles(folder, kept); });
}

}  // namespace

bool DeleteEntries(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::vector<ArcName>& entries,
                   uint32_t next, const QString& question) {
    if (entries.empty()) return false;  // no names would mean everything
    RunningOperation running(document, OperationKind::Delete);
    if (!running) return false;
    running.tab = &tab;
    const SelectionStays selectionStays(tab);
    if (!GetArc().MayChange(tab, running)) return false;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    command.names = entries;
    // Settled before the question, because the user must be told that the archive file goes as
    // well.
    const bool archiveGoes = goesWithLastEntry(command) && coversEverything(entries, *tab.entries);
    const QString more = archiveGoes ? "\n\n書庫が空になるため、書庫ファイルも削除します。" : "";
    // Delete and Enter may have been meant for the text editor.
    const int answer = AppMessageBox(question + more, Box::YesNo | Box::Warning, owner, {.isSeenFirst = true});
    if (answer != Button::Yes) return false;
    // Holds the old listing: next is an index into it, and the clean-up at the end needs the
    // deleted entries.
    const std::shared_ptr<const ArcEntryMap> listing = tab.entries;
    const bool someStay = keepWhatHasCome(document, owner, tab, command.names, running);
    // An empty list must not reach the engine, where it would mean everything.
    const bool done = !command.names.empty() && GetArc().Command(command, running).code == ArcDone;
    if (done) disownTakenFiles(tab, command.names);
    // After a refresh the tab has another listing object, in which next could point at a different
    // entry.
    const bool isSameListing = tab.entries == listing;
    if (done && selectionStays && isSameListing && next < listing->size()) {  // the next listing takes the marks over
        std::vector<uint8_t>& marks = tab.entries->marks;
        // Clears just these two bits, so that other marks survive.
        for (uint8_t& mark : marks) mark &= static_cast<uint8_t>(~(MarkSelected | MarkFocused));
        marks[next] |= MarkSelected | MarkFocused;
    }
    running.finish();
    if (done) LeaveFilesOfDeleted(tab, *listing);
    if (someStay)
        AppMessageBox("一覧を表示した後に追加または変更された項目は、削除していません。", Box::Information, owner);
    return done;
}
