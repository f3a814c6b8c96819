// What the main window's commands do. The command table tells when each is enabled.

#include <QClipboard>
#include <QDesktopServices>
#include <QGuiApplication>
#include <QShortcut>
#include <QUrl>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/core/application.h"
#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/core/navigation_sound.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/frame/address_bar.h"
#include "app/frame/archive_transfers.h"
#include "app/frame/main_frame.h"
#include "app/frame/notification_icon.h"
#include "app/frame/status_bar.h"
#include "app/frame/tab_bar.h"
#include "app/frame/tab_drags.h"
#include "app/operations/write_back.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/base/language.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/wayland.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

std::string folderOf(const std::string& archive) {
    return std::filesystem::path(archive).parent_path();
}

// An archive from inside another lies where that one does, and a new one where it would be saved.
void showInFileManager(const CKAVORODoc& document) {
    const TabData* tab = &document.current();
    while (const TabData* parent = ParentTab(document, *tab)) tab = parent;
    if (tab->isFree())
        OpenFolderWindow(FullPath("."));
    else if (tab->isSite() || IsWorkCopy(tab->path))
        OpenFolderWindow(GetProfileString({"Folders", "SaveDir"}));
    else
        OpenFolderWindow(tab->path, false, true);
}

}  // namespace

void CMainFrame::bindFileCommands() {
    m_commands.bind(Cmd::NewWindow, [this] {
        std::error_code trouble;
        if (m_tabMode)
            OnAddTab();
        else if (!StartProgram({GetProgramFolder() / "kavoro"}, {}, trouble))
            ShowSystemErrorBox(trouble, {}, this);
    });
    m_commands.bind(Cmd::OpenArchive, [this] { OnFileOpen(); });
    m_commands.bind(Cmd::CloseArchive, [this] { m_document.closeTab(m_document.current()); });
    m_commands.bind(Cmd::Exit, [this] { closeSoon(); });
    m_commands.bind(Cmd::CloseAllWindows, [this] {
        for (const Instance& other : OtherInstances()) AskInstance(other, {{"request", "close"}}, [](const auto&) {});
        closeSoon();
    });
}

// The window is gone before the command's caller has returned, so it closes a moment later.
void CMainFrame::closeSoon() {
    QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection);
}

void CMainFrame::bindEditCommands() {
    m_commands.bind(Cmd::FolderUp, [this] { OnFolderUp(); });
    m_commands.bind(Cmd::CopyInnerPath,
                    [this] { QGuiApplication::clipboard()->setText(ToQString(m_document.current().currentFolder)); });
    m_commands.bind(Cmd::Escape, [this] { OnEscape(); });
    m_commands.action(Cmd::Escape)->setAutoRepeat(false);  // held to stop a command, it would close the window next
    m_commands.bind(Cmd::ClearBusyState, [this] { m_document.cancelOperation(); });

    // Only the panes: in a text field this key deletes a letter.
    for (QWidget* pane : {static_cast<QWidget*>(m_list), static_cast<QWidget*>(m_tree)}) {
        auto* up = new QShortcut(Qt::Key_Backspace, pane, nullptr, nullptr, Qt::WidgetWithChildrenShortcut);
        connect(up, &QShortcut::activated, m_commands.action(Cmd::FolderUp), &QAction::trigger);
    }
}

void CMainFrame::bindTabCommands() {
    // The commands of a tab's menu mean that tab, their keys the one that is shown.
    const auto meant = [this]() -> TabData& {
        TabData* const ofMenu = m_document.findTab(std::exchange(m_menuTab, {}));
        return ofMenu ? *ofMenu : m_document.current();
    };
    m_commands.bind(Cmd::AddTab, [this] { OnAddTab(); });
    m_commands.bind(Cmd::CloseTab, [this, meant] { m_document.closeTab(meant()); });
    m_commands.bind(Cmd::CloseOtherTabs, [this, meant] { m_document.closeOtherTabs(&meant()); });
    m_commands.bind(Cmd::MoveTabToNewWindow, [this, meant] { m_tabDrags->tearOff(meant(), QCursor::pos()); });
    m_commands.bind(Cmd::CloseAllTabs, [this] { m_document.closeOtherTabs(nullptr); });
    m_commands.bind(Cmd::ShowTabList, [this] { showTabList(); });
    connect(m_tabs, &CMyTabCtrl::tabCloseRequested, this,
            [this](int index) { m_document.closeTab(*m_document.tabs()[static_cast<size_t>(index)]); });
    connect(m_tabs, &QWidget::customContextMenuRequested, this, [this](const QPoint& place) { showTabMenu(place); });
    const std::pair<const char*, int> keys[] = {
        {"Ctrl+Tab", 1}, {"Ctrl+Shift+Tab", -1}, {"Ctrl+PgDown", 1}, {"Ctrl+PgUp", -1}};
    for (const auto& [key, by] : keys) {
        connect(new QShortcut(QKeySequence(key), this), &QShortcut::activated, this,
                [this, step = by] { m_tabs->step(step); });
    }
}

void CMainFrame::bindDesktopCommands() {
    m_commands.bind(Cmd::OpenFolderInFileManager, [this] {
        const std::string start =
            m_addressBar->isHidden() ? DefaultExtractFolder(m_document.current()) : m_addressBar->folder();
        const std::string folder = BrowseForFolder(this, Tr(Str::ChooseFolderToExploreTitle), start);
        if (!folder.empty()) OpenFolderWindow(folder);
    });
    m_commands.bind(Cmd::ShowArchiveInFileManager, [this] { showInFileManager(m_document); });
    m_commands.bind(Cmd::ShowHelp, [] { ShowOnlineHelp("index.htm"); });
    m_commands.bind(Cmd::RemoveNotificationIcon, [this] { m_notification->hide(); });
}

void CMainFrame::bindViewCommands() {
    m_commands.bind(Cmd::ToggleMaximized, [this] { setWindowState(windowState() ^ Qt::WindowMaximized); });
    // Under Wayland only the desktop can do that, from the menu of the title bar.
    m_commands.action(Cmd::AlwaysOnTop)->setVisible(!IsWayland());
    m_commands.bindChecked(
        Cmd::AlwaysOnTop,
        [this] {
            setWindowFlag(Qt::WindowStaysOnTopHint, !windowFlags().testFlag(Qt::WindowStaysOnTopHint));
            show();
        },
        [this] { return windowFlags().testFlag(Qt::WindowStaysOnTopHint); });
}

void CMainFrame::OnFileOpen() {
    const TabData& shown = m_document.current();
    FileRequest request{this, Tr(Str::OpenArchivePromptAndTip).section('\n', 0, 0)};
    request.mode = m_tabMode ? FileRequest::OpenMany : FileRequest::Open;
    if (m_tabMode) request.title += Tr(Str::NoteSeveralArchivesInTabs);
    const bool hasFolder = !shown.path.empty() && !shown.isSite() && !IsWorkCopy(shown.path);
    const bool besideOpen = GetProfileInt({"Option", "OpenDir"}) == 1 && hasFolder;
    request.start = besideOpen ? folderOf(shown.path) : GetProfileString({"Option", "OpenDefaultDir"});
    const QString all = Tr(Str::AllArchivesFilter);  // "All archives|*.lzh;*.zip|"
    request.types = {{"書庫ファイル", all.section('|', 1, 1).replace(";", " ")}, {"すべてのファイル", "*.*"}};
    openArchives(ShowFileDialog(request));
}

void CMainFrame::OnAddTab() {
    if (!isIdle()) return;
    if (!m_document.mayAddTab()) {
        AppMessageBox(Str::TooManyTabs, Box::Warning, this);
        return;
    }
    const TabData* const left = &m_document.current();
    if (!WriteBackOpenedItems(m_document, m_document.current())) return;
    m_document.selectTab(m_document.addTab());
    m_document.closeSurplusTab(left);
}

void CMainFrame::OnFolderUp() {
    const uint32_t left = currentFolder();
    if (left == ArcEntryMap::None) return;
    openFolder((*m_document.current().entries)[left].parent);
    m_list->selectEntry(left);
    PlayNavigateSound();
}

void CMainFrame::OnEscape() {
    if (!isIdle()) {
        m_outcome = Tr(Str::OperationStopped);  // unless the command has more to say
        m_document.cancelOperation();
    } else if (m_tree->stopOpening() || m_list->stopThumbnails()) {
        return;
    } else if (m_addressBar->isAncestorOf(focusWidget())) {
        m_list->setFocus();
    } else if (!m_transfers->takeBackCut() && GetProfileInt({"Option", "WaytoExit"})) {
        closeSoon();  // Esc must be heard again while it puts entries back
    }
}
