// What comes from the desktop and from other programs.

#include <QApplication>
#include <QCborArray>
#include <QCloseEvent>
#include <QWindow>
#include <filesystem>
#include <fstream>

#include "app/document/work_archives.h"
#include "app/frame/bring_to_front.h"
#include "app/frame/change_commands.h"
#include "app/frame/context_menus.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/tab_drags.h"
#include "app/frame/tool_bar.h"
#include "app/frame/window_title.h"
#include "app/operations/moved_copies.h"
#include "app/operations/secret_copies.h"
#include "app/operations/write_back.h"
#include "app/views/name_field.h"
#include "common/archives/volumes.h"
#include "common/base/places.h"
#include "common/files/move_file.h"
#include "common/files/opened_folders.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/store.h"
#include "common/text/names.h"
#include "engine/dialogs/progress.h"

namespace {

namespace fs = std::filesystem;

// An archive in another program's work folder goes with it, so we take a copy of our own. An opened entry is used where
// it lies, or its changes would never reach its parent. Empty: the copy failed.
std::string keptArchive(const std::string& archive) {
    if (!IsWorkCopy(archive) || IsOpenedCopy(archive)) return archive;
    std::error_code trouble;
    return BringToOwnPlace(
        probeArchive(archive, ProbeDepth::Full, trouble),
        [](const auto& from, const auto& to, std::error_code& reason) { return CopyFile(from, to, reason); });
}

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

// The current one first.
std::vector<std::string> openPaths(const CKAVORODoc& document) {
    std::vector<std::string> paths;
    const auto add = [&](const TabData& tab) {
        if (!tab.path.empty() && !tab.isNew) paths.push_back(tab.path);
    };
    add(document.current());
    for (const auto& tab : document.tabs()) {
        if (tab.get() != &document.current()) add(*tab);
    }
    return paths;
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

bool CMainFrame::event(QEvent* event) {
    // The user may restore the settings while he is elsewhere.
    if (event->type() == QEvent::WindowActivate || event->type() == QEvent::WindowDeactivate)
        SettingsStore::get().follow();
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
    const std::vector<std::string> open = openPaths(m_document);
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

// Requests of other running programs. An archive is opened after the answer, because the other side waits for it.
QCborMap CMainFrame::answerInstance(const QCborMap& request) {
    const auto text = [&](const char* name) { return request[QLatin1String(name)].toString(); };
    const auto bytes = [&](const char* name) { return request[QLatin1String(name)].toByteArray().toStdString(); };
    const QString wanted = text("request");
    if (wanted == "state") {
        QCborArray archives;
        for (const std::string& path : openPaths(m_document)) archives.append(QByteArray::fromStdString(path));
        const QRect at = normalGeometry();
        // Only its progress is shown, or nothing at all: nobody is asked anything here.
        const QWidget* const dialog = QApplication::activeModalWidget();
        const bool isWorking = m_document.operation() && (!dialog || qobject_cast<const ProgressDialog*>(dialog));
        return {{"state", isWorking  ? "working"
                          : isIdle() ? "idle"
                                     : "busy"},
                {"archives", archives},
                {"place", QCborArray{at.x(), at.y(), at.width(), at.height()}}};
    }
    if (wanted == "close") {
        QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection);
        return {{"answer", AtWork::isHandler() ? "refused" : "done"}};
    }
    if (wanted == "detach") {
        const bool isDone = m_document.detachInnerArchives(bytes("folder"), nullptr, request);
        return {{"answer", isDone ? "done" : "refused"}};
    }
    if (wanted == "lacking") {
        const LackingEdits lacking = EditsLackingIn(m_document, bytes("archive"));
        return {{"answer", lacking == LackingEdits::None      ? "nothing"
                           : lacking == LackingEdits::Refused ? "refused"
                                                              : "edits"}};
    }
    if (wanted == "copies") {
        if (m_document.isClosing() || !IsOpenedCopy(bytes("folder") + "/")) return {{"answer", "refused"}};
        NoteClosedCopies(m_document, bytes("archive"), bytes("folder"));
        return {{"answer", "done"}};
    }
    if (wanted == "reopened")
        return {{"folder", QByteArray::fromStdString(GiveClosedCopies(m_document, bytes("archive")))}};
    if (wanted == "moved") {
        std::vector<std::string> entries;
        for (const auto& path : request[QLatin1String("entries")].toArray())
            entries.push_back(path.toByteArray().toStdString());
        const std::string folder = GiveMovedCopies(m_document, bytes("archive"), entries);
        return {{"folder", QByteArray::fromStdString(folder)}};
    }
    if (wanted == "give") {
        const bool isGiven = m_tabDrags->give(bytes("archive"), request[QLatin1String("process")].toInteger());
        return {{"answer", isGiven ? "done" : "refused"}};
    }
    if (wanted != "open") return {{"answer", "failed"}, {"reason", "unknown request"}};

    if (ComesFromOtherDisplay(request)) return {{"answer", "elsewhere"}};
    if (m_document.isClosing()) return {{"answer", "failed"}, {"reason", "the window closes"}};
    if (SenderHasGivenUp(request)) return {{"answer", "failed"}, {"reason", "too late"}};
    const OpenPlace place = text("mode") == "tab"    ? OpenPlace::Behind
                            : text("mode") == "here" ? OpenPlace::Here
                                                     : OpenPlace::OwnTab;
    std::string archive = bytes("archive");
    if (!fs::path(archive).is_absolute() && !IsFtpUrl(archive))
        return {{"answer", "failed"}, {"reason", "no full path"}};
    // What goes behind others came with them, and what does not fit gets a window of its own.
    const size_t cameBefore = place == OpenPlace::Behind ? m_document.tabs().size() : 0;
    if (place != OpenPlace::Here && !hasRoomFor(archive, cameBefore)) return {{"answer", "full"}};
    archive = keptArchive(archive);
    if (archive.empty()) return {{"answer", "failed"}, {"reason", "the archive cannot be copied"}};
    const bool closesMenu = QApplication::activePopupWidget();  // which the user is reading in this window
    if (place != OpenPlace::Behind && !closesMenu) BringToFront(*this, request[QLatin1String("token")].toByteArray());
    const bool mustWait = AtWork::isAnybody();
    const std::string copies = bytes("copies");
    const bool hasCopies = IsOpenedCopy(copies + "/") && AdoptOpenedFolder(copies);  // before the other side lets go
    const std::string given = archiveOfPart(bytes("archive"));
    m_arriving.insert(given);
    const auto open = [this, given, archive, place, inside = ArcName{bytes("inside")}, copies, hasCopies] {
        // Who has refused the password, or seen what is wrong, is not asked again for each further volume.
        const bool isTried = m_arriving.erase(given) == 0;
        if (isTried && archive != given && !m_document.findTab(given)) return;
        const bool wasOpen = m_document.findTab(archive);
        openArchive(archive, inside, place);
        if (!hasCopies) return;
        TabData* const tab = m_document.findTab(archive);
        if (tab && !wasOpen) tab->workFolder.clear();  // of the archive when it was closed here before
        if (tab)
            TakeOverCopies(*tab, copies);
        else
            CloseOpenedFolder(copies);
    };
    // The other side has been told that it is taken.
    const auto openElsewhere = [archive, inside = bytes("inside"), copies, hasCopies] {
        std::error_code trouble;
        if (hasCopies) CloseOpenedFolder(copies);
        std::vector<std::string> call = {GetProgramFolder() / "kavoro", archive};
        if (!inside.empty()) call = {call.front(), "/select", archive, inside};
        if (!StartProgram(call, {}, trouble)) ShowSystemErrorBox(trouble, ToQString(archive));
    };
    QMetaObject::invokeMethod(
        this, [this, open, openElsewhere] { m_document.whenAtRest(open, openElsewhere); }, Qt::QueuedConnection);
    return {{"answer", mustWait ? "waiting" : "opened"}};
}
