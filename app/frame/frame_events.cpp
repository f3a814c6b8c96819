// What comes from the desktop and the user.

#include <QApplication>
#include <QCloseEvent>
#include <QWindow>
#include <fstream>

#include "app/document/work_archives.h"
#include "app/frame/change_commands.h"
#include "app/frame/context_menus.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/tab_drags.h"
#include "app/frame/tool_bar.h"
#include "app/frame/window_title.h"
#include "app/operations/moved_copies.h"
#include "app/operations/secret_copies.h"
#include "app/views/name_field.h"
#include "common/base/places.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/settings/store.h"

namespace {

// The keys of a disabled command arrive as ordinary keys. Where the archive is the reason, the user should hear it. The
// same while work is under way: the list would take a name that is typed behind them for the first letters of an entry,
// and open that with Enter.
void explainRefusedKey(CMainFrame& window, const QKeyEvent& key) {
    const auto isRefused = [&](Cmd command) {
        const QAction* action = window.commands().action(command);
        return !action->isEnabled() && action->shortcuts().contains(QKeySequence(key.keyCombination()));
    };
    if (key.isAutoRepeat()) return;
    constexpr Cmd changes[] = {Cmd::DeleteEntries, Cmd::RenameEntry, Cmd::CutEntries, Cmd::PasteFiles};
    constexpr Cmd others[] = {Cmd::CopyEntries, Cmd::NewFolder, Cmd::NewFile};
    const bool isChange = std::ranges::any_of(changes, isRefused);
    if (!window.document().operation()) {
        if (isChange) TellRefusedChange(window);
    } else if (!window.document().operation()->blocksWindow && isRefused(Cmd::CopyEntries)) {
        return;  // it copies already, and many press the key twice
    } else if (isChange || std::ranges::any_of(others, isRefused)) {
        AppMessageBox(Str::ArchiverBusy, Box::Warning, &window);
    }
}

// The new version opens these again. Written only while the installer works, by each window in turn.
void writeReopenList(std::vector<std::string> archives) {
    std::erase_if(archives, IsWorkCopy);  // they go with this window
    if (!InstallerRunning() || archives.empty()) return;
    std::string list;
    for (const std::string& archive : archives) list += archive + '\0';
    // When this fails, the new version starts without them.
    std::ofstream(UserFolder(UserPlace::Runtime) / "reopen", std::ios::binary | std::ios::app) << list;
}

// To a second close, while the first one still asks or puts entries back, Qt would say yes by itself. The window was
// gone then, and the program ended in the middle.
class OneCloseAtATime : public QObject {
public:
    explicit OneCloseAtATime(const QWidget& window) {
        if (QWindow* const own = window.windowHandle()) own->installEventFilter(this);
    }

private:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::Close) return false;
        event->ignore();
        return true;
    }
};

}  // namespace

std::vector<std::string> CMainFrame::openPaths() const {
    std::vector<std::string> paths;
    const auto add = [&](const TabData& tab) {
        if (!tab.path.empty() && !tab.isNew) paths.push_back(tab.path);
    };
    add(m_document.current());
    for (const auto& tab : m_document.tabs()) {
        if (tab.get() != &m_document.current()) add(*tab);
    }
    return paths;
}

bool CMainFrame::event(QEvent* event) {
    // The user may restore the settings while he is elsewhere.
    if (event->type() == QEvent::WindowActivate || event->type() == QEvent::WindowDeactivate)
        SettingsStore::get().follow();
    // To another program: a message box of this one leaves an active window.
    if (event->type() == QEvent::WindowDeactivate && !QApplication::activeWindow()) {
        for (const auto& tab : m_document.tabs()) tab->folderLeft = tab->currentFolder;
    }
    // Later, because a message box that closes brings us here too.
    if (event->type() == QEvent::WindowActivate) {
        QMetaObject::invokeMethod(
            this, [this] { CheckShownArchive(*this); }, Qt::QueuedConnection);
    }
    if (event->type() == QEvent::PaletteChange) m_toolBar->takePictures();
    if (event->type() == QEvent::KeyPress) explainRefusedKey(*this, *static_cast<QKeyEvent*>(event));
    return QMainWindow::event(event);
}

QMenu* CMainFrame::createPopupMenu() {
    return MakeBarsMenu(*this);
}

void CMainFrame::resizeEvent(QResizeEvent* event) {
    QMainWindow::resizeEvent(event);
    ShowTitle(m_document, *this);
}

void CMainFrame::closeEvent(QCloseEvent* event) {
    const OneCloseAtATime first(*this);
    // A minimised window could hardly ask its questions.
    if (isMinimized()) showNormal();
    if (!NameField::finishTyping()) return event->ignore();
    if (!AtWork::isHandler()) m_document.followRenamed();  // what is opened again next time has its new name
    const std::vector<std::string> open = openPaths();
    const bool awaitsWindow = m_tabDrags->isHandingOver();
    if (awaitsWindow)
        connect(
            m_tabDrags, &TabDrags::handedOver, this, &QWidget::close,
            static_cast<Qt::ConnectionType>(Qt::QueuedConnection | Qt::UniqueConnection | Qt::SingleShotConnection));
    if (awaitsWindow || !m_document.mayClose()) {
        if (m_document.operation() && m_document.operation()->cancel) m_outcome = Tr(Str::OperationStopped);
        event->ignore();
        return;
    }
    writeReopenList(open);
    saveSettings();
    m_document.noteClosed();
    RemoveSecretCopies(this);
    HandOnClosedCopies(m_document);
    event->accept();
}
