// What the main window does with single entries: open, run, expand. And with the whole archive: test.

#include <QMenu>
#include <filesystem>

#include "app/dialogs/log_window.h"
#include "app/frame/main_frame.h"
#include "app/frame/menu_texts.h"
#include "app/frame/site_window.h"
#include "app/frame/status_bar.h"
#include "app/operations/expand_command.h"
#include "app/operations/open_entry.h"
#include "app/operations/test_archive.h"
#include "app/operations/work_copies.h"
#include "app/security/arc_passwords.h"
#include "app/views/entry_view.h"
#include "app/widgets/file_types.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {
constexpr size_t mostPasswordArchives = 64;
}  // namespace

void CMainFrame::bindEntryCommands() {
    m_commands.bind(Cmd::TestArchive, [this] {
        if (m_document.current().isSite()) return CompareSiteSelection(*this);
        TestArchive(m_document, this);
    });
    m_commands.bind(Cmd::OpenSelectedEntries, [this] {
        const std::vector<uint32_t> selected = m_list->selectedEntries();
        if (selected.size() == 1) return openEntry(selected.front());
        // Taken out together; each is then opened from its copy.
        const std::shared_ptr<ArcEntryMap> table = m_document.current().entries;
        const std::vector<uint32_t> files = FilesAmong(*table, selected);
        if (files.empty()) return;
        const std::vector<std::string> copies = OpenedCopies(m_document, files);
        for (size_t i = 0; i < copies.size(); ++i) {
            if (!copies[i].empty() && table == m_document.current().entries) RunItem(m_document, this, files[i]);
        }
    });
    m_commands.bind(Cmd::RunEntry, [this] { openEntry(m_list->selectedEntries().front()); });
    m_commands.bind(Cmd::TrialRun, [this] {
        const uint32_t entry = m_list->selectedEntries().front();
        if (m_document.current().entries->isFolder(entry)) return openFolder(entry);
        constexpr int question = Box::OkCancel | Box::Question;
        const bool wanted =
            GetProfileInt({"Option", "QuickTry"}) || AppMessageBox(Str::TrialRunQuestion, question, this) == Button::Ok;
        if (wanted) RunItem(m_document, this, entry, RunMode::Trial);
    });
    m_commands.bind(Cmd::ExpandMsExpand, [this] {
        const std::string folder = MakeDestPath();
        if (!folder.empty()) ExpandEntries(m_document, this, m_list->selectedEntries(), folder);
    });
    // The handler that wrote the log ends first.
    connect(
        &m_document, &CKAVORODoc::logWanted, this,
        [this](const std::string& log, LogCounts counts) {
            ShowLogWindow(this, {.text = log, .counts = counts, .isOfSite = m_document.current().isSite()});
        },
        Qt::QueuedConnection);
}

// Archives whose passwords are known stand in the password manager's menu; without one its own item says what it is
// for.
void CMainFrame::bindPasswordArchives() {
    QAction* placeholder = m_commands.action(Cmd::OpenPasswordArchive);
    QMenu* menu = m_commands.menuOf(Cmd::OpenPasswordArchive);
    connect(menu, &QMenu::aboutToShow, this, [this, menu, placeholder] {
        qDeleteAll(std::exchange(m_passwordItems, {}));
        std::vector<std::string> archives = ArcPasswords().archives();
        if (archives.size() > mostPasswordArchives) archives.resize(mostPasswordArchives);
        for (const std::string& archive : archives) {
            QAction* item = menu->addAction(MenuTextOf(archive));
            item->setIcon(ArchiveIcon(std::filesystem::path(archive).filename().native()));
            item->setEnabled(isIdle());
            // Queued, since the item is deleted when the menu is shown again while the archive opens.
            connect(
                item, &QAction::triggered, this, [this, archive] { openArchives({archive}); }, Qt::QueuedConnection);
            m_passwordItems << item;
        }
        placeholder->setVisible(archives.empty());
    });
}

// A link is shown where it leads; one that leads out of the archive is opened as the file it became.
void CMainFrame::openEntry(uint32_t entry) {
    const ArcEntryMap& entries = *m_document.current().entries;
    const uint32_t target = FollowLinks(entries, entry);
    const uint32_t meant = target == ArcEntryMap::None ? entry : target;
    if (entries.isFolder(meant))
        openFolder(meant);
    else if (!OpenInSiteBrowser(*this, meant))
        RunItem(m_document, this, meant);
}
