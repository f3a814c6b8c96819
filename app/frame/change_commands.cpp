/*
 * Connects the commands that change an archive with the window, and carries names typed in the
 * list or the tree to the operations that store them. BindChangeCommands() does the wiring; its
 * handlers ask for the current tab when they run and so follow the user from tab to tab. A typed
 * name is validated before anything is changed, and a refused one goes back into its field to be
 * corrected. While an operation runs, names for list entries wait in NextName, and the other
 * naming handlers do nothing.
 */
#include "app/frame/change_commands.h"

#include <filesystem>

#include "app/archiver/may_change.h"
#include "app/core/application.h"
#include "app/core/look_up.h"
#include "app/dialogs/file_picker.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/frame/extract_commands.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/next_name.h"
#include "app/operations/archive_comment.h"
#include "app/operations/archive_time.h"
#include "app/operations/delete_entries.h"
#include "app/operations/move_entries.h"
#include "app/operations/named_question.h"
#include "app/operations/nested_edits.h"
#include "app/operations/new_item.h"
#include "app/operations/save_as.h"
#include "app/operations/take_transfer.h"
#include "app/operations/work_copies.h"
#include "app/operations/zip_encryption.h"
#include "app/tools/split/split_dialog.h"
#include "app/views/entry_names.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"

namespace {

// The picker starts in the folder of the last pick, else in the first one of the numbered history.
// The new folder is stored before the files are added, so it is remembered even if adding them
// fails.
void onAdd(CMainFrame& window) {
    const TabData& tab = window.document().current();
    const QString title = tab.isSite() ? "アップロードするファイルの指定" : "圧縮するファイル、またはフォルダの選択";
    std::string start = GetProfileString({"CompressDirHistory", ""});
    if (start.empty()) start = GetProfileString(Setting("CompressDirHistory", "Dir%d").of(1));
    const PickedFiles picked =
        PickFilesAndFolders(&window, title, start, tab.isSite() ? PickFor::Upload : PickFor::Archive);
    if (picked.paths.empty()) return;
    WriteProfileString({"CompressDirHistory", ""}, std::filesystem::path(picked.paths.front()).parent_path().native());
    AddFiles(window, picked.paths, picked.removeSources);
}

// Afterwards the entry above the first deleted one is selected; for a folder of the tree, the one that held it.
void onDelete(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    TabData& tab = document.current();
    const ArcEntryMap& entries = *tab.entries;
    // `chosen` must hold at least one entry, as the folder for the question is that of the first
    // name.
    const auto deleteNamed = [&](const std::vector<uint32_t>& chosen, uint32_t selectNext) {
        const std::vector<ArcName> names = SelectedNames(entries, chosen);
        const std::string folder = FolderOf(names.front().path);
        const QString question = NamedQuestion(DeleteQuestion, names, document, tab, folder);
        DeleteEntries(document, &window, tab, names, selectNext, question);
    };
    if (!document.listFocus()) {
        // The top of the archive has no entry of its own, so there is nothing to delete.
        if (tab.shownFolder() != ArcEntryMap::None) deleteNamed({tab.shownFolder()}, ArcEntryMap::None);
        return;
    }
    const std::vector<uint32_t> selected = window.list().selectedEntries();
    if (selected.empty()) return;
    const EntryListModel& rows = window.list().rows();
    // With rows a, b, c and b selected, next is 0 and stays at a. With a and b selected it starts
    // at -1, is raised to 0 and passes both to reach c; with a and c it stops at b.
    int next = rows.rowOf(selected.front()) - 1;
    const int count = static_cast<int>(selected.size());
    if (next < 0) next = 0;  // then the first row that stays; selected entries come in the order of their rows
    while (next < count && rows.entry(next) == selected[static_cast<size_t>(next)]) ++next;
    // If the selection covers all rows, next equals the row count and nothing is left to select.
    deleteNamed(selected, next < rows.rowCount() ? rows.entry(next) : ArcEntryMap::None);
}

void onSplitFile(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    // A new archive must first become a file that can be cut up; null means that it did not.
    TabData* const saved = SaveArchiveIfNew(document, &window);
    if (!saved) return;
    RunningOperation running(document, OperationKind::Other);
    running.tab = saved;
    if (running) ShowSplitDialog(&window, {.file = saved->path});
}

void beginRename(CMainFrame& window) {
    CKAVOROView& list = window.list();
    // For the top of the archive the tree gets None here, and nameEntered later takes that for the
    // archive file itself.
    if (!window.document().listFocus())
        window.tree().editName(window.document().current().shownFolder());
    else if (list.selectedCount() == 1)
        list.editName(list.selectedEntries().front());
}

// True means that the name is settled, also where nothing had to be done, as for an empty or
// unchanged name. False comes only from a refused name and makes the tree open the field again.
bool renameArchive(CMainFrame& window, const QString& typed) {
    CKAVORODoc& document = window.document();
    TabData& tab = document.current();
    const std::string name = FromQString(typed.trimmed());
    // The copy of an entry keeps the name by which its changes find back.
    if (document.operation() || tab.isNew || IsOpenedCopy(tab.path) || tab.isSite() || name.empty() ||
        name == tab.title)
        return true;
    if (!ValidateEntryName(name, NameUse::Archive, *tab.entries, ArcEntryMap::None, ArcEntryMap::None, &window))
        return false;
    // Copied beforehand, as the rename may change tab.path while the recent files still know the
    // old one.
    const std::string old = tab.path;
    if (RenameArchiveFile(document, &window, tab, name)) window.application().recentFiles().remove(old);
    return true;
}

void createItem(CMainFrame& window, bool isFolder, const QString& typed) {
    CKAVORODoc& document = window.document();
    TabData& tab = document.current();
    if (document.operation()) return;
    std::string name = FromQString(typed.trimmed());
    // Emptying the field is no refusal: the item then gets the name that was proposed.
    if (name.empty()) name = ProposeItemName(tab, isFolder);
    if (ValidateEntryName(name, isFolder ? NameUse::Folder : NameUse::File, *tab.entries, tab.shownFolder(),
                          ArcEntryMap::None, &window))
        CreateNewItem(document, tab, isFolder, name);
    else
        window.list().editNewItem(isFolder, typed);
}

}  // namespace

bool AddFiles(CMainFrame& window, const std::vector<std::string>& files, bool move) {
    TabData& tab = window.document().current();
    Transfer transfer;
    transfer.files = files;
    transfer.move = move;
    transfer.gesture = Transfer::AddCommand;
    transfer.target = {Transfer::Target::InArchive, &tab, tab.currentFolder};
    return TakeTransfer(window.document(), &window, transfer);
}

// True means settled and not necessarily renamed; the callers ask for the name again only after
// false.
bool RenameTyped(CMainFrame& window, TabData& tab, uint32_t entry, const QString& typed, const QString& about) {
    CKAVORODoc& document = window.document();
    const ArcEntryMap& entries = *tab.entries;
    const std::string name = FromQString(typed.trimmed());
    // The listing may have changed since the field was opened, so the index is checked before it
    // is used.
    if (document.operation() || entry >= entries.size() || name.empty()) return true;
    // The untrimmed text counts too: an entry called " a.txt" whose name was left as it is must
    // not become "a.txt".
    if (name == entries.name(entry) || FromQString(typed) == entries.name(entry)) return true;
    const NameUse use = entries.isFolder(entry) ? NameUse::Folder : NameUse::File;
    // The name has to fit into the entry's own folder, which need not be the shown one, as the
    // tree can name a folder elsewhere.
    if (!ValidateEntryName(name, use, entries, entries[entry].parent, entry, &window, about)) return false;
    RenameEntry(document, tab, SelectedNames(entries, {entry}).front(), name);
    return true;
}

bool TellRefusedChange(CMainFrame& window) {
    // The look-up works on a copy of the tab. The outer value is missing if no answer came, the
    // inner one if nothing speaks against a change.
    const auto reason = LookUpAtOnce([tab = TabData(window.document().current())] { return ReasonAgainstChange(tab); });
    if (!reason || !*reason) return false;
    AppMessageBox(ToQString(**reason), Box::Warning, &window);
    return true;
}

void BindChangeCommands(CMainFrame& window) {
    // The handlers outlive this call although they capture by reference: these locals are
    // themselves references to parts of the window. True locals, such as isFolder and nextName,
    // are captured as copies.
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    CKAVOROView& list = window.list();
    CKAVOROTree& tree = window.tree();
    commands.bind(Cmd::AddArchiveComment, [&] { EditArchiveComment(document, &window, MeantSelection(window).names); });
    commands.bind(Cmd::AddFiles, [&] { onAdd(window); });
    commands.bind(Cmd::DeleteEntries, [&] { onDelete(window); });
    commands.bind(Cmd::SaveArchiveAs, [&] { SaveArchiveAs(document, &window); });
    commands.bind(Cmd::EncryptZip, [&] { EncryptZip(document, &window); });
    commands.bind(Cmd::DecryptZip, [&] { DecryptZip(document, &window); });
    commands.bind(Cmd::SetArchiveTime, [&] { SetArchiveTimeToNewest(document, &window); });
    commands.bind(Cmd::SplitFile, [&] { onSplitFile(window); });
    // Also for an archive that was empty: somebody may have filled it.
    commands.bind(Cmd::Refresh, [&] {
        TabData& tab = document.current();
        // An archive counts as lost only if both looks fail to find it, since its windows or tabs
        // are closed for that.
        const bool mayBeLost = !tab.isSite() && document.lookAtFile(tab) == FileStamp{};
        if (mayBeLost && !IsThere(tab.path)) return CloseLostArchives(window);
        // Before refresh(), so that the new listing already has what was written back.
        WriteBackThroughout(document, tab);
        if (tab.isSite()) GiveUpCopies(document, tab);
        document.refresh(tab);
    });

    commands.bind(Cmd::RenameEntry, [&] { beginRename(window); });
    for (const auto& [command, isFolder] : {std::pair(Cmd::NewFolder, true), std::pair(Cmd::NewFile, false)}) {
        commands.bind(command, [&, folder = isFolder] {
            // The reason against a change is told before the field opens, not after a name was
            // typed for nothing.
            if (!TellRefusedChange(window))
                list.editNewItem(folder, ToQString(ProposeItemName(document.current(), folder)));
        });
    }
    const auto renameWanted = [&] {
        // The views send this signal whatever the state of the command, and beginRename() does not
        // look at it.
        if (commands.action(Cmd::RenameEntry)->isEnabled()) beginRename(window);
    };
    QObject::connect(&list, &CKAVOROView::renameWanted, &window, renameWanted);
    QObject::connect(&tree, &CKAVOROTree::renameWanted, &window, renameWanted);
    auto* const nextName = new NextName(window);  // which belongs to the window
    QObject::connect(&list, &CKAVOROView::nameEntered, &window, [&, nextName](uint32_t entry, const QString& name) {
        if (document.operation()) return nextName->storeLater(entry, name);
        if (!nextName->store(document.current(), entry, name)) list.editName(entry, name);
    });
    QObject::connect(&tree, &CKAVOROTree::nameEntered, &window, [&](uint32_t folder, const QString& name) {
        const bool isSettled = folder == ArcEntryMap::None ? renameArchive(window, name)
                                                           : RenameTyped(window, document.current(), folder, name);
        // Over the folder that was named, even if another one is shown by now.
        if (!isSettled) tree.editName(folder, name);
    });
    QObject::connect(&list, &CKAVOROView::newItemEntered, &window,
                     [&](bool isFolder, const QString& typed) { createItem(window, isFolder, typed); });
}
