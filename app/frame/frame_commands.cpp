// What the main window's commands do, and when each is enabled.

#include <QMenu>
#include <QToolBar>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/core/application.h"
#include "app/core/file_dialogs.h"
#include "app/frame/main_frame.h"
#include "app/frame/status_bar.h"
#include "app/operations/running.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

std::string folderOf(const std::string& archive) { return std::filesystem::path(archive).parent_path(); }

}  // namespace

void CMainFrame::bindFileCommands() {
    const auto idle = [this] { return isIdle(); };
    m_commands.bind(Cmd::NewWindow, [this] {
        std::error_code trouble;
        if (!StartProgram({GetProgramFolder() / "kavoro"}, {}, trouble)) ShowSystemErrorBox(trouble, {}, this);
    });
    m_commands.bind(Cmd::OpenArchive, [this] { OnFileOpen(); }, idle);
    m_commands.bind(Cmd::CloseArchive, [this] { m_document.closeTab(m_document.current()); },
                    [this] { return (isIdle() && hasArchive()) || m_document.tabs().size() > 1; });
    m_commands.bind(Cmd::TestArchive, [this] { TestArchive(); }, [this] { return isIdle() && hasEntries(); });
    // The window is gone before the command's caller has returned, so it closes a moment later.
    m_commands.bind(Cmd::Exit, [this] { QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection); });
    m_commands.bind(Cmd::ShowAbout, [this] { m_application.showAbout(); }, idle);
    m_commands.action(Cmd::OpenRecentArchive)->setMenu(m_recentMenu = new QMenu(this));
    m_commands.bind(Cmd::OpenRecentArchive, [] {},
                    [this] { return isIdle() && !m_application.recentFiles().archives().empty(); });
    fillRecentMenu();
}

void CMainFrame::fillRecentMenu() {
    m_recentMenu->clear();
    int number = 0;
    for (const std::string& archive : m_application.recentFiles().archives()) {
        const QString name = ToQString(CMyRecent::shortPath(archive)).replace("&", "&&");
        const QString label = ++number <= 10 ? QString("&%1 %2").arg(number % 10).arg(name) : name;
        // Opening fills this menu anew, so it waits until the menu has done with its item.
        m_recentMenu->addAction(label, this, [this, archive] { openArchives({archive}); }, Qt::QueuedConnection);
    }
}

void CMainFrame::bindEditCommands() {
    m_commands.bind(Cmd::Extract, [this] { OnExtract(); }, [this] { return isIdle() && hasEntries(); });
    m_commands.bind(Cmd::FolderUp, [this] { OnFolderUp(); },
                    [this] { return isIdle() && !m_document.current().currentFolder.empty(); });
    m_commands.bind(Cmd::Escape, [this] { OnEscape(); });
}

void CMainFrame::bindViewCommands() {
    // Whether a part is wanted, also while the window itself is hidden.
    const auto toggle = [this](Cmd command, QWidget* part, const char* setting) {
        m_commands.bindChecked(
            command,
            [part, setting] {
                const bool show = part->isHidden();
                part->setVisible(show);
                if (setting) WriteProfileInt("Settings", setting, show);
            },
            [part] { return !part->isHidden(); });
    };
    toggle(Cmd::ToggleToolBar, m_toolBar, "ToolBar");
    toggle(Cmd::ToggleFolderTree, m_tree, "ShowLeftView");
    toggle(Cmd::ToggleStatusBar, m_status, nullptr);
    m_commands.bind(Cmd::Refresh, [this] { m_document.refresh(m_document.current()); },
                    [this] { return isIdle() && hasArchive(); });
    m_commands.bind(Cmd::ToggleMaximized, [this] { setWindowState(windowState() ^ Qt::WindowMaximized); });
    m_commands.bindChecked(
        Cmd::AlwaysOnTop,
        [this] {
            setWindowFlag(Qt::WindowStaysOnTopHint, !windowFlags().testFlag(Qt::WindowStaysOnTopHint));
            show();
        },
        [this] { return windowFlags().testFlag(Qt::WindowStaysOnTopHint); });
}

void CMainFrame::OnFileOpen() {
    const std::string& shown = m_document.current().path;
    const auto& recent = m_application.recentFiles().archives();
    FileRequest request{this, "書庫ファイルを開く"};
    request.mode = FileRequest::OpenMany;
    request.start = folderOf(!shown.empty() ? shown : !recent.empty() ? recent.front() : std::string());
    request.types = {{"書庫ファイル", "*.zip *.lzh *.7z *.rar *.cab *.tar *.tgz *.gz *.bz2 *.xz *.zst *.tbz *.txz *.arj *.iso *.exe"},
                     {"すべてのファイル", "*.*"}};
    openArchives(ShowFileDialog(request));
}

void CMainFrame::OnExtract() {
    const std::string folder = BrowseForFolder(this, Tr(Str::ChooseExtractFolderTitle), folderOf(m_document.current().path));
    if (!folder.empty()) extractAll(folder);
}

bool CMainFrame::extractAll(const std::string& folder) {
    RunningOperation running(m_document, OperationKind::ExtractAll);
    if (!running) return false;
    const ArcFile archive = *running.tab;
    const std::shared_ptr<ArcEntryMap> entries = running.tab->entries;
    std::string target = folder;
    if (!GetArc().ResolveExtractFolder(archive, entries.get(), target, running)) return false;
    std::error_code trouble;
    if (!MakeFolderTree(target, trouble)) {
        ShowSystemErrorBox(trouble, ToQString(target), this);
        return false;
    }
    ArcCommand command = GetArc().MakeCommand(running.kind, archive);
    command.outputFolder = target;
    const ArcResult result = GetArc().Command(command, running);
    running.finish();
    m_outcome = result.code == ArcDone        ? Tr(Str::ExtractedTo, target)
                : result.code == ArcCancelled ? "解凍を中止しました。"
                                              : Tr(Str::CouldNotExtract);
    return result.code == ArcDone;
}

void CMainFrame::TestArchive() {
    RunningOperation running(m_document, OperationKind::Test);
    if (!running) return;
    const ArcFile archive = *running.tab;
    const ArcResult result = GetArc().Command(GetArc().MakeCommand(running.kind, archive), running);
    running.finish();
    if (result.code == ArcDone) AppMessageBox(ToQString(archive.path) + "\n\n書庫は正常です。", Box::Information, this);
}

void CMainFrame::OnFolderUp() {
    const uint32_t left = currentFolder();
    if (left == ArcEntryMap::None) return;
    openFolder((*m_document.current().entries)[left].parent);
    m_list->selectEntry(left);
}

void CMainFrame::OnEscape() {
    if (!isIdle()) m_document.cancelOperation();
    else if (GetProfileInt("Option", "WaytoExit")) close();
}
