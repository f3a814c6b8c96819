// Commands that change archives: add, delete, rename, new items, encryption, time, another name, pieces.

#include <filesystem>

#include "app/archiver/may_change.h"
#include "app/core/application.h"
#include "app/dialogs/file_picker.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/frame/main_frame.h"
#include "app/operations/archive_comment.h"
#include "app/operations/archive_time.h"
#include "app/operations/delete_entries.h"
#include "app/operations/move_entries.h"
#include "app/operations/new_item.h"
#include "app/operations/save_as.h"
#include "app/operations/take_transfer.h"
#include "app/operations/write_back.h"
#include "app/operations/zip_encryption.h"
#include "app/tools/split/split_dialog.h"
#include "app/views/entry_names.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

void CMainFrame::bindChangeCommands() {
    m_commands.bind(Cmd::AddArchiveComment, [this] { EditArchiveComment(m_document, this, selection().names); });
    m_commands.bind(Cmd::AddFiles, [this] { OnAdd(); });
    m_commands.bind(Cmd::DeleteEntries, [this] { OnDelete(); });
    m_commands.bind(Cmd::SaveArchiveAs, [this] { SaveArchiveAs(m_document, this); });
    m_commands.bind(Cmd::EncryptZip, [this] { EncryptZip(m_document, this); });
    m_commands.bind(Cmd::DecryptZip, [this] { DecryptZip(m_document, this); });
    m_commands.bind(Cmd::SetArchiveTime, [this] { SetArchiveTimeToNewest(m_document, this); });
    m_commands.bind(Cmd::SplitFile, [this] { OnSplitFile(); });
    // Also for an archive that was empty: somebody may have filled it.
    m_commands.bind(Cmd::Refresh, [this] {
        TabData& tab = m_document.current();
        if (!tab.isSite() && !IsThere(tab.path)) return closeLostArchives();
        WriteBackOpenedItems(m_document, tab);
        m_document.refresh(tab);
    });

    m_commands.bind(Cmd::RenameEntry, [this] { beginRename(); });
    for (const auto& [command, isFolder] : {std::pair(Cmd::NewFolder, true), std::pair(Cmd::NewFile, false)}) {
        m_commands.bind(command, [this, folder = isFolder] {
            const TabData& tab = m_document.current();
            if (const auto reason = ReasonAgainstChange(tab))
                AppMessageBox(ToQString(*reason), Box::Warning, this);
            else
                m_list->editNewItem(folder, ToQString(ProposeItemName(tab, folder)));
        });
    }
    const auto renameWanted = [this] {
        if (m_commands.action(Cmd::RenameEntry)->isEnabled()) beginRename();
    };
    connect(m_list, &CKAVOROView::renameWanted, this, renameWanted);
    connect(m_tree, &CKAVOROTree::renameWanted, this, renameWanted);
    connect(m_list, &CKAVOROView::nameEntered, this, [this](uint32_t entry, const QString& name) {
        if (!rename(entry, name)) m_list->editName(entry, name);
    });
    connect(m_tree, &CKAVOROTree::nameEntered, this, [this](uint32_t folder, const QString& name) {
        const bool isSettled = folder == ArcEntryMap::None ? renameArchive(name) : rename(folder, name);
        if (!isSettled) m_tree->editName(name);
    });
    connect(m_list, &CKAVOROView::newItemEntered, this, &CMainFrame::createItem);
}

void CMainFrame::OnAdd() {
    TabData& tab = m_document.current();
    const QString title = tab.isSite() ? "アップロードするファイルの指定" : "圧縮するファイル、またはフォルダの選択";
    std::string start = GetProfileString({"CompressDirHistory", ""});
    if (start.empty()) start = GetProfileString(Setting("CompressDirHistory", "Dir%d").of(1));
    const PickedFiles picked =
        PickFilesAndFolders(this, title, start, tab.isSite() ? PickFor::Upload : PickFor::Archive);
    if (picked.paths.empty()) return;
    WriteProfileString({"CompressDirHistory", ""}, std::filesystem::path(picked.paths.front()).parent_path().native());
    addFiles(picked.paths, picked.removeSources);
}

bool CMainFrame::addFiles(const std::vector<std::string>& files, bool move) {
    TabData& tab = m_document.current();
    Transfer transfer;
    transfer.files = files;
    transfer.move = move;
    transfer.gesture = Transfer::AddCommand;
    transfer.target = {Transfer::Target::InArchive, &tab, tab.currentFolder};
    return TakeTransfer(m_document, this, transfer);
}

// Afterwards the entry above the first deleted one is selected; for a folder of the tree, the one that held it.
void CMainFrame::OnDelete() {
    TabData& tab = m_document.current();
    const ArcEntryMap& entries = *tab.entries;
    if (!m_document.listFocus()) {
        const uint32_t folder = currentFolder();
        if (folder != ArcEntryMap::None) DeleteEntries(m_document, this, tab, SelectedNames(entries, {folder}));
        return;
    }
    const std::vector<uint32_t> selected = m_list->selectedEntries();
    if (selected.empty()) return;
    const EntryListModel& rows = m_list->rows();
    int next = rows.rowOf(selected.front()) - 1;
    const int count = static_cast<int>(selected.size());
    if (next < 0) next = 0;  // then the first row that stays; selected entries come in the order of their rows
    while (next < count && rows.entry(next) == selected[static_cast<size_t>(next)]) ++next;
    DeleteEntries(m_document, this, tab, SelectedNames(entries, selected),
                  next < rows.rowCount() ? rows.entry(next) : ArcEntryMap::None);
}

void CMainFrame::OnSplitFile() {
    TabData* const saved = SaveArchiveIfNew(m_document, this);
    if (!saved) return;
    RunningOperation running(m_document, OperationKind::Other);
    running.tab = saved;
    if (running) ShowSplitDialog(this, {.file = saved->path});
}

void CMainFrame::beginRename() {
    if (!m_document.listFocus())
        m_tree->editName();
    else if (m_list->selectedCount() == 1)
        m_list->editName(m_list->selectedEntries().front());
}

// False: that name cannot be, and the user goes on typing.
bool CMainFrame::rename(uint32_t entry, const QString& typed) {
    TabData& tab = m_document.current();
    const ArcEntryMap& entries = *tab.entries;
    const std::string name = FromQString(typed.trimmed());
    if (!isIdle() || entry >= entries.size() || name.empty()) return true;
    if (name == entries.name(entry) || FromQString(typed) == entries.name(entry)) return true;
    const NameUse use = entries.isFolder(entry) ? NameUse::Folder : NameUse::File;
    if (!ValidateEntryName(name, use, entries, entries[entry].parent, entry, this)) return false;
    RenameEntry(m_document, tab, SelectedNames(entries, {entry}).front(), name);
    return true;
}

bool CMainFrame::renameArchive(const QString& typed) {
    TabData& tab = m_document.current();
    const std::string name = FromQString(typed.trimmed());
    // The copy of an entry keeps the name by which its changes find back.
    if (!isIdle() || tab.isNew || IsOpenedCopy(tab.path) || tab.isSite() || name.empty() || name == tab.title)
        return true;
    if (!ValidateEntryName(name, NameUse::Archive, *tab.entries, ArcEntryMap::None, ArcEntryMap::None, this))
        return false;
    const std::string old = tab.path;
    if (RenameArchiveFile(m_document, this, tab, name)) m_application.recentFiles().remove(old);
    return true;
}

void CMainFrame::createItem(bool isFolder, const QString& typed) {
    TabData& tab = m_document.current();
    if (!isIdle()) return;
    std::string name = FromQString(typed.trimmed());
    if (name.empty()) name = ProposeItemName(tab, isFolder);
    if (ValidateEntryName(name, isFolder ? NameUse::Folder : NameUse::File, *tab.entries, currentFolder(),
                          ArcEntryMap::None, this))
        CreateNewItem(m_document, tab, isFolder, name);
    else
        m_list->editNewItem(isFolder, typed);
}
