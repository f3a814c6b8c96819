#include "app/start/session_end.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>
#include <QSessionManager>
#include <algorithm>
#include <csignal>
#include <utility>

#include "app/document/document.h"
#include "app/document/work_archives.h"
#include "app/frame/bring_to_front.h"
#include "app/frame/main_frame.h"
#include "app/operations/later_runs.h"
#include "common/files/clean_work_folders.h"
#include "common/look/at_work.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/session_bus.h"
#include "engine/dialogs/progress.h"

namespace {

bool isOn(const char* desktop) {
    return qEnvironmentVariable("XDG_CURRENT_DESKTOP").toUpper().contains(desktop);
}

// These ask the programs first and then the user, who may still stay: GNOME always, the others when a program holds the
// session. A window without questions waits for that: once the user has decided to go, the session closes it, but
// leaves no time to store a name that is still being typed.
bool mayStayUntilDecided(CMainFrame& window) {
    const bool isUserAskedLast = isOn("GNOME") || isOn("CINNAMON") || isOn("MATE");
    return isUserAskedLast && window.isVisible() && !AtWork::isAnybody() && !window.document().holdsWork() &&
           SecretFolders(Runs::DeadAndOwn).empty();
}

// Xfce comes to the session's second phase even when an editor has held the logout in the first. Only here it tells.
bool isXfceEnding() {
    constexpr uint endingState = 3;
    constexpr int patienceMs = 2000;
    if (!isOn("XFCE") || !HasSessionBus()) return false;
    const QDBusMessage question = QDBusMessage::createMethodCall("org.xfce.SessionManager", "/org/xfce/SessionManager",
                                                                 "org.xfce.Session.Manager", "GetState");
    const QDBusReply<uint> state = QDBusConnection::sessionBus().call(question, QDBus::Block, patienceMs);
    return state.isValid() && state.value() == endingState;
}

// Plasma and Xfce ask all programs at once. In the second phase the editors have saved what they show of an archive.
bool letsOthersGoFirst(QSessionManager& session) {
    if (session.isPhase2() || !(isOn("KDE") || isXfceEnding())) return false;
    session.requestPhase2();
    return true;
}

bool isHeldByOthers(QSessionManager& session) {
    return session.isPhase2() && isOn("XFCE") && !isXfceEnding();
}

bool isChanged(const std::pair<const std::string, FileStamp>& archive) {
    const FileStamp now = fileStamp(archive.first);
    return now != FileStamp{} && now != archive.second;
}

}  // namespace

void HoldSessionForWork(QSessionManager& session) {
    ProgressDialog* progress = nullptr;  // is there from the work's first moment, though not always to be seen
    for (QWidget* window : QApplication::topLevelWidgets()) {
        auto* const dialog = qobject_cast<ProgressDialog*>(window);
        // Work on a share that no longer answers never ends. Who has cancelled it may go.
        if (dialog && !dialog->cancelled()) progress = dialog;
    }
    if (!progress || !session.allowsInteraction()) return;
    session.cancel();
    progress->tell("ログアウトは、この処理が終わってからもう一度行ってください。");
    if (QWidget* const front = FrontWindow()) BringToFront(*front);
}

SessionEnd::SessionEnd(CMainFrame& window, bool isWaitedFor) : m_window(window), m_isWaitedFor(isWaitedFor) {
    connect(&window.document(), &CKAVORODoc::listingChanged, this, [this](const TabData* tab) {
        if (IsFetchedCopy(tab->path)) m_fetched.try_emplace(tab->path, tab->stamp);
    });
    const auto answer = [this](QSessionManager& session) {
        qApp->installEventFilter(this);
        if (!m_isWaitedFor && letsOthersGoFirst(session)) return;
        if (isHeldByOthers(session) || !session.allowsInteraction()) return;
        if (mayStayUntilDecided(m_window)) return session.release();
        close(session);
    };
    connect(qApp, &QGuiApplication::commitDataRequest, this, answer, Qt::DirectConnection);
}

// An editor that was asked last has perhaps saved its text only now. The session waits for no answer any more, and
// would end the program in the middle of a question. Where that is open already, as when the user logs out all the same
// while he is asked because of that, a signal ends it first.
bool SessionEnd::eventFilter(QObject* watched, QEvent* event) {
    if (watched != qApp || event->type() != QEvent::Quit || !m_window.isVisible()) return false;
    m_isDecided = true;
    const bool isAtWork = m_window.document().operation() || AtWork::isHandler();
    if (isAtWork)
        raise(SIGTERM);
    else
        LeaveUnasked(m_window.document());
    return isAtWork;
}

// While the user is still asked by an earlier close, Qt says yes to a second one. Qt passes a refusal on when this
// ends. A release before that would tell that nothing is in the way, and some desktops log out at once.
void SessionEnd::close(QSessionManager& session) {
    if (m_window.isVisible()) BringToFront(m_window);  // its questions would open behind another program's window
    const bool isClosed = m_window.close() && !m_window.isVisible();
    // Plasma asks whether to upload the changes once this program has ended, and the session would take the question
    // along. Another logout may come before the user has seen why this one did not go on.
    m_isUploadDue |= isClosed && std::ranges::any_of(m_fetched, isChanged);
    if (!isClosed || m_isUploadDue)
        session.cancel();
    else
        session.release();
}

void SessionEnd::tellOfUpload() const {
    if (!m_isUploadDue) return;
    AppMessageBox(
        "ネットワーク上のフォルダから開いた書庫が変更されたため、ログアウトを中止しました。\n"
        "デスクトップの確認に答えて変更をアップロードしてから、もう一度ログアウトしてください。",
        Box::Information, nullptr, {.isSeenFirst = true});
}
