// Taking entries out of the archive: the Extract command, folders used before and the address bar.

#include <filesystem>

#include "app/core/desktop.h"
#include "app/frame/address_bar.h"
#include "app/frame/main_frame.h"
#include "app/operations/extract_command.h"
#include "app/views/entry_view.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

void CMainFrame::bindExtractCommands() {
    m_commands.bind(Cmd::Extract, [this] { OnExtract(); });
    m_commands.bind(Cmd::AddressUp, [this] { OnAddressUp(); });
    m_commands.bind(Cmd::AddressExplore, [this] {
        if (isIdle() && !m_addressBar->folder().empty()) OpenFolderWindow(m_addressBar->folder());
    });
    m_commands.bind(Cmd::AddressQuickExtract, [this] { QuickExtract(); });
    connect(m_addressBar, &CMyDlgBar::entered, m_commands.action(Cmd::AddressQuickExtract), &QAction::trigger);
}

// What the commands mean: the selection of the list, or the folder chosen in the tree. Neither: everything.
ArcSelection CMainFrame::selection() {
    const ArcEntryMap& entries = *m_document.current().entries;
    if (m_document.listFocus()) return MakeExtractList(entries, m_list->selectedEntries());
    const uint32_t folder = currentFolder();
    return folder == ArcEntryMap::None ? ArcSelection() : MakeExtractList(entries, {folder});
}

// The address bar's folder while it is shown. Empty, and a message, when that cannot be one.
std::string CMainFrame::MakeDestPath() {
    if (m_addressBar->isHidden()) return DefaultExtractFolder(m_document.current());
    const std::string folder = m_addressBar->folder();
    if (IsExtractFolder(folder)) return folder;
    AppMessageBox(Str::InvalidPathName, Box::Warning, this);
    m_addressBar->takeFocus();
    return {};
}

void CMainFrame::extract(const ArcSelection& what, const std::string& folder, ExtractWay way) {
    if (folder.empty()) return;
    const ExtractOutcome outcome = ExtractFiles(m_document, this, what, folder, way);
    if (!outcome.text.isEmpty()) showOutcome(outcome.text);
    // The folder has served; Enter means the entries again.
    if (outcome.done && m_addressBar->isAncestorOf(focusWidget())) m_list->setFocus();
    // The next one begins where this one went, unless every archive has its own place.
    if (outcome.done && way == ExtractWay::Dialog && !GetProfileInt({"Folders", "EAddress"}))
        m_addressBar->keepFolder(outcome.chosen);
}

void CMainFrame::OnExtract() {
    extract(selection(), MakeDestPath(), ExtractWay::Dialog);
}

void CMainFrame::ExtractToHistoryDir(const std::string& folder) {
    extract(selection(), folder, ExtractWay::AtOnce);
}

void CMainFrame::QuickExtract() {
    extract({}, MakeDestPath(), ExtractWay::Quick);
}

// The folder above the typed one.
void CMainFrame::OnAddressUp() {
    const std::string folder = m_addressBar->folder();
    if (!isIdle() || folder.empty()) return;
    m_addressBar->searchFolder(std::filesystem::path(folder).parent_path());
}
