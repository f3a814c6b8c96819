/*
 * Runs the whole program again and again and plays a logout to it, then compares what the session
 * manager was told, whether the window is still there, the exit code and what the archive holds.
 * The functions of QSessionManager are defined here, so each answer of SessionEnd ends up in
 * `toldSession`, in the order given, and `areOthersDone` decides which phase it believes to be in.
 * show() waits until the archive is listed and then calls the test's own steps inside the
 * program's event loop; logOut() sends the request from there. Both variables outlive a single run
 * of the program, so they have to be set back between runs that compare them.
 */
#include "app/start/session_end.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QDialog>
#include <QLineEdit>
#include <QSessionManager>
#include <QThread>
#include <QTimer>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "app/core/scripted_user.h"
#include "app/frame/main_frame.h"
#include "app/operations/moved_copies.h"
#include "app/operations/open_entry.h"
#include "app/operations/release_tab.h"
#include "app/operations/write_back.h"
#include "app/start/program.h"
#include "app/views/entry_view.h"
#include "common/base/places.h"
#include "common/look/message_box.h"
#include "common/look/qt_messages.h"
#include "common/settings/profile.h"
#include "common/testing/own_session_bus.h"

namespace fs = std::filesystem;

namespace {

// What the program tells the session manager, in place of Qt's own functions: without a desktop they do nothing.
std::vector<std::string> toldSession;
// The answer of isPhase2(). While it is false under KDE, a logout only records "later"; a test
// sets it and logs out again to play the second phase.
bool areOthersDone = false;

// Xfce's session manager, as far as a program asks it whether a logout goes on. It answers on a thread of its own,
// since the program waits for it.
class XfceSession : public QDBusVirtualObject {
public:
    // The object moves to its thread before it is registered, so that calls are delivered there.
    // The program blocks its own thread while it asks, for two seconds at most, and an answer due
    // on that same thread would come too late.
    explicit XfceSession(const OwnSessionBus& session) {
        moveToThread(&m_thread);
        m_thread.start();
        // A connection of its own, apart from the sessionBus() through which the program asks, so
        // that the question really travels over the bus.
        QDBusConnection bus = QDBusConnection::connectToBus(session.address, "session manager");
        EXPECT_TRUE(bus.registerVirtualObject("/org/xfce/SessionManager", this));
        EXPECT_TRUE(bus.registerService("org.xfce.SessionManager"));
    }

    // A QThread must not be destroyed while it runs: quit() ends its event loop, and wait() stays
    // until the thread has left it.
    ~XfceSession() override {
        m_thread.quit();
        m_thread.wait();
    }
    Q_DISABLE_COPY_MOVE(XfceSession)

    std::atomic<uint> state = 0;

    QString introspect(const QString& /*path*/) const override { return {}; }
    // Answers every call alike, whatever its method. The reply must hold a uint, since
    // isXfceEnding() reads a QDBusReply<uint> and takes an invalid one for "not ending".
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        return bus.send(call.createReply(state.load()));
    }

private:
    // handleMessage() reads `state` on this thread while the test sets it on the main one, which
    // is why that is atomic.
    QThread m_thread;
};

// SessionEnd is connected directly, so when this returns, the window has asked its questions and
// given its answer. It needs the running program, whose application object owns the session
// manager.
void logOut() {
    emit qApp->commitDataRequest(*qApp->findChild<QSessionManager*>());
}

class SessionEnds : public testing::Test {
protected:
    // The tests name "sample.zip" relative to this folder. Folder and archive may be left from an
    // earlier test: create_directory() accepts that, and zip puts "top.txt" with its first text
    // back into an archive that is there already.
    void SetUp() override {
        unsetenv("DISPLAY");
        unsetenv("WAYLAND_DISPLAY");
        fs::create_directory(fs::temp_directory_path() / "session");
        fs::current_path(fs::temp_directory_path() / "session");
        std::ofstream("top.txt") << "text";
        ASSERT_EQ(std::system("zip -q sample.zip top.txt"), 0);
    }
    // isOn() reads the variable anew at each question. Without it no desktop matches, and a logout
    // goes straight to closing the window.
    void TearDown() override { unsetenv("XDG_CURRENT_DESKTOP"); }

    // The program shows the archive, whose entry "top.txt" `act` gets.
    static int show(const fs::path& archive, const std::function<void(CMainFrame& window, uint32_t entry)>& act) {
        // Looks every 10 ms whether the window is active, has listed the entry and has no
        // operation under way. A missing window counts like an entry that is not listed yet.
        QTimer asker;
        asker.callOnTimeout([&] {
            auto* const window = qobject_cast<CMainFrame*>(QApplication::activeWindow());
            const uint32_t entry = window ? window->document().current().entries->find("top.txt") : ArcEntryMap::None;
            if (entry == ArcEntryMap::None || window->document().operation()) return;
            // Stopped before `act`, which may open a dialog with an event loop of its own; the
            // timer would go on there and call `act` a second time.
            asker.stop();
            act(*window, entry);
        });
        // run() returns only when the program has ended, so `act` has to lead to that end.
        asker.start(10);
        return Program(true).run({archive});
    }
    // Gives the path of the copy that an editor would get. The tests write to it in the editor's
    // place.
    static std::string open(CMainFrame& window, uint32_t entry) {
        return TakeOutForOpening(window.document(), &window, {entry}).at(0);
    }
    // Plays the next opening of the archive: the copy left behind is found, the user is asked
    // exactly once and says yes, and the entry then has a line that is `text` as a whole (`grep
    // -x`). Both strings go to the shell in single quotes, so neither may contain one.
    static void expectOffered(const fs::path& archive, const std::string& text) {
        CKAVORODoc next{AskBeforeRelease};
        ASSERT_TRUE(next.openArchive(archive));
        FetchClosedCopies(next, archive, [] {});
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(next, next.current()));
        EXPECT_EQ(user.said.size(), 1u);
        EXPECT_EQ(std::system(("unzip -p '" + archive.string() + "' | grep -qx '" + text + "'").c_str()), 0);
    }
};

}  // namespace

// With false, the program would neither ask nor hold the session, and the tests would see no
// answer.
bool QSessionManager::allowsInteraction() {
    return true;
}

void QSessionManager::cancel() {
    toldSession.push_back("cancel");
}

void QSessionManager::release() {
    toldSession.push_back("release");
}

bool QSessionManager::isPhase2() const {
    return areOthersDone;
}

// Only records the wish. No second phase follows by itself.
void QSessionManager::requestPhase2() {
    toldSession.push_back("later");
}

// A release tells the session manager that nothing is in its way, whatever was said before.
TEST_F(SessionEnds, OnlyAWindowThatClosesLetsTheSessionEnd) {
    // Refuses in the window's place. ignore() makes QWidget::close() return false, since a close
    // event counts as accepted otherwise, and returning true keeps the event from the window, so
    // that no question of its own comes up.
    struct Refusal : QObject {
        bool eventFilter(QObject*, QEvent* event) override {
            if (event->type() != QEvent::Close) return false;
            event->ignore();
            return true;
        }
    };
    toldSession.clear();
    // Runs as soon as the program's event loop does, when the main window exists.
    QTimer::singleShot(0, [] {
        auto* session = qApp->findChild<QSessionManager*>();
        ASSERT_TRUE(session);
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (!qobject_cast<CMainFrame*>(window)) continue;
            Refusal refusal;
            window->installEventFilter(&refusal);
            emit qApp->commitDataRequest(*session);
            // The second request must reach the window itself: it closes, and "release" follows
            // the "cancel" of the first.
            window->removeEventFilter(&refusal);
            EXPECT_EQ(toldSession, std::vector<std::string>{"cancel"});
            emit qApp->commitDataRequest(*session);
        }
    });
    EXPECT_EQ(Program(true).run({}), 0);
    EXPECT_EQ(toldSession, (std::vector<std::string>{"cancel", "release"}));
}

// Who stays after all goes on with what was open. What must be asked is asked at once: there may be no later moment.
TEST_F(SessionEnds, WhereTheUserIsAskedLastAWindowWithoutQuestionsStaysUntilThen) {
    // isOn() compares in capitals and looks for a part of the name, so "X-Cinnamon" is found as
    // "CINNAMON".
    for (const char* const desktop : {"GNOME", "X-Cinnamon", "MATE"}) {
        setenv("XDG_CURRENT_DESKTOP", desktop, 1);
        toldSession.clear();
        const ScriptedUser user({ScriptedUser::Answer{Button::No}});
        const auto act = [&](CMainFrame& window, uint32_t entry) {
            const std::string opened = open(window, entry);
            // The copy is still as it was taken out, so there is nothing to ask: the session is
            // released and the window stays.
            logOut();
            ASSERT_TRUE(window.isVisible()) << desktop;
            EXPECT_EQ(user.said.size(), 0u);
            // Now there is something to ask. The next logout takes the way through close(), gets
            // the answer No, and releases the session once the window has gone. That makes two
            // releases and one question.
            std::ofstream(opened) << "edited";
            logOut();
            EXPECT_FALSE(window.isVisible());
        };
        EXPECT_EQ(show("sample.zip", act), 0);
        EXPECT_EQ(user.said.size(), 1u);
        EXPECT_EQ(toldSession, (std::vector<std::string>{"release", "release"}));
    }
}

// An editor that was asked last may save its text only then, and the session waits for no answer of the window, also
// where its question is open already.
TEST_F(SessionEnds, WhatIsSavedAfterTheUserHasDecidedIsOfferedWhenTheArchiveIsOpenedAgain) {
    setenv("XDG_CURRENT_DESKTOP", "MATE", 1);
    const fs::path archive = fs::absolute("sample.zip");
    // sendEvent() passes the event through the filters of qApp, and so through
    // SessionEnd::eventFilter(). That one is installed by the first logout request, not before.
    const auto quit = [] {
        QEvent end(QEvent::Quit);
        QCoreApplication::sendEvent(qApp, &end);
    };
    // Whose question is open when the session ends: none, the one about writing back, the one that
    // the logout itself has raised, or that of an unrelated message.
    enum class Asker { Nobody, Window, Logout, Other };
    const struct {
        const char* text;
        std::function<void()> end;
        Asker asker;
        // Ended by SIGTERM, whether the case raises it or eventFilter() does because a question is
        // open. run() then returns 1 instead of 0.
        bool isSignalled;
    } cases[] = {{"saved last", quit, Asker::Nobody, false},
                 {"before a signal", [] { raise(SIGTERM); }, Asker::Nobody, true},
                 {"asked about", quit, Asker::Window, true},
                 {"asked before a signal", [] { raise(SIGTERM); }, Asker::Window, true},
                 {"asked by the logout", quit, Asker::Logout, true},
                 {"while another dialog was open", quit, Asker::Other, true}};
    // "asked about", for example: the logout finds nothing to ask and leaves the window open, the
    // copy is changed, and WriteBackOpenedItems() opens its question. Quit arrives during it,
    // eventFilter() raises SIGTERM, run() returns 1, and the next opening offers the text "asked
    // about".
    for (const auto& one : cases) {
        SCOPED_TRACE(one.text);
        const auto leave = [&](CMainFrame& window, uint32_t entry) {
            const std::string opened = open(window, entry);
            // In the case of the logout's own question, the copy has to be changed first, or the
            // logout would find nothing to ask.
            if (one.asker != Asker::Logout) logOut();
            std::ofstream(opened) << one.text;
            if (one.asker == Asker::Nobody) return one.end();
            // Set up before the dialog, because the call that opens it does not return until it is
            // closed.
            WhenDialogOpens([&](QWidget*) { one.end(); });
            if (one.asker == Asker::Logout) return logOut();
            if (one.asker == Asker::Other) return static_cast<void>(AppMessageBox("something else"));
            WriteBackOpenedItems(window.document(), window.document().current());
        };
        EXPECT_EQ(show(archive, leave), one.isSignalled ? 1 : 0);
        expectOffered(archive, one.text);
    }
}

// Plasma 5 and GNOME tell no program of a logout under Wayland: its display is gone, and Qt ends it. Where Qt has
// loaded GTK for its look, as on GNOME, that mostly does so first.
TEST_F(SessionEnds, WhatIsSavedBeforeTheDisplayGoesIsOfferedWhenTheArchiveIsOpenedAgain) {
    FilterQtMessages();
    using Log = void(const char* domain, int level, const char* text, ...);
    // GTK is loaded at run time, so the test need not be linked with it. g_log belongs to GLib,
    // but dlsym() also searches the libraries that the given one depends on.
    auto* const logOfGtk = reinterpret_cast<Log*>(dlsym(dlopen("libgtk-3.so.0", RTLD_LAZY), "g_log"));
    ASSERT_TRUE(logOfGtk);
    const fs::path archive = fs::absolute("sample.zip");
    // Each text is what the copy gets. The last two are also the message that GTK logs; with the
    // first two, Qt gives its own warning instead.
    for (const std::string text : {"saved last", "asked about", "Error reading events from display: Broken pipe",
                                   "Lost connection to Wayland compositor."}) {
        SCOPED_TRACE(text);
        std::optional<ScriptedUser> user;  // closes a message for which Qt leaves no time
        const auto loseDisplay = [&] {
            if (text != "saved last" && text != "asked about")
                logOfGtk("Gdk", 1 << 5, "%s", text.c_str());
            else
                qWarning("The Wayland connection broke. Did the Wayland compositor die?");
            user.emplace();
            // Ends the event loops as Qt would after its warning, hence the 1 that run() is
            // expected to return.
            QCoreApplication::exit(1);
        };
        const auto leave = [&](CMainFrame& window, uint32_t entry) {
            // The stream is a temporary and closes at the end of this statement, so the text is in
            // the file before the display goes.
            std::ofstream(open(window, entry)) << text;
            if (text != "asked about") return loseDisplay();
            WhenDialogOpens([&](QWidget*) { loseDisplay(); });
            WriteBackOpenedItems(window.document(), window.document().current());
        };
        EXPECT_EQ(show(archive, leave), 1);
        // Gone before expectOffered() sets up a scripted user of its own.
        user.reset();
        expectOffered(archive, text);
    }
}

// The session gives no time for work once the user has decided.
TEST_F(SessionEnds, OnGnomeANameThatIsBeingTypedIsStoredBefore) {
    setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);
    // The name is typed but not confirmed. The window must be gone right after the logout, without
    // the stay that GNOME otherwise allows, since the name could not be stored later.
    const auto act = [](CMainFrame& window, uint32_t entry) {
        window.list().selectEntry(entry);
        window.commands().action(Cmd::RenameEntry)->trigger();
        window.list().findChild<QLineEdit*>("name")->setText("renamed.txt");
        logOut();
        EXPECT_FALSE(window.isVisible());
        // Lets run() return even if the expectation above has failed.
        window.close();
    };
    const fs::path archive = fs::absolute("sample.zip");
    EXPECT_EQ(show(archive, act), 0);
    // unzip reports an error when the archive has no entry of that name.
    EXPECT_EQ(std::system(("unzip -l '" + archive.string() + "' renamed.txt").c_str()), 0);
}

// The logout may end there, or its question whether to save makes the edit that the archive is to get.
TEST_F(SessionEnds, OnPlasmaTheWindowClosesAfterTheEditorsWereAsked) {
    setenv("XDG_CURRENT_DESKTOP", "KDE", 1);
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    // The first logout comes in the first phase: it records "later" and returns before any
    // question. The edit made in between is asked about in the second phase, and the Yes stores it
    // before the release.
    const auto act = [](CMainFrame& window, uint32_t entry) {
        const std::string opened = open(window, entry);
        logOut();
        EXPECT_TRUE(window.isVisible());
        std::ofstream(opened) << "edited";
        areOthersDone = true;
        logOut();
        EXPECT_FALSE(window.isVisible());
    };
    EXPECT_EQ(show("sample.zip", act), 0);
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_EQ(toldSession, (std::vector<std::string>{"later", "release"}));
    areOthersDone = false;
}

// Whoever stays after all, since an editor has asked, would find the window gone.
TEST_F(SessionEnds, OnXfceTheWindowStaysWhenAnEditorHasHeldTheLogout) {
    setenv("XDG_CURRENT_DESKTOP", "XFCE", 1);
    // The program compares only with 3; `saving` stands for any other state.
    constexpr uint saving = 2, ending = 3;
    // Declared before the session manager, which needs its address, and therefore destroyed after
    // it.
    const OwnSessionBus bus;
    XfceSession session(bus);
    const auto act = [&](CMainFrame& window, uint32_t /*entry*/) {
        // Each round starts with the logout going on, which gives "later". With `saving` in the
        // second phase the logout counts as held: nothing is told and the window stays. With
        // `ending` it closes and gives "release". That round has to be last, as it ends the
        // program.
        for (const uint after : {saving, ending}) {
            session.state = ending;
            areOthersDone = false;
            logOut();
            session.state = after;
            areOthersDone = true;
            logOut();
            EXPECT_EQ(window.isVisible(), after == saving);
        }
    };
    EXPECT_EQ(show("sample.zip", act), 0);
    EXPECT_EQ(toldSession, (std::vector<std::string>{"later", "later", "release"}));
    areOthersDone = false;
}

// It asks at once: the program that has fetched the archive holds up the second phase until this one has ended.
TEST_F(SessionEnds, ALogoutWaitsForTheUploadOfAChangedArchive) {
    setenv("XDG_CURRENT_DESKTOP", "KDE", 1);
    // A place where Plasma keeps what it has fetched for a program. For such an archive SessionEnd
    // skips the request for a second phase, so no "later" is expected although the desktop is KDE.
    const fs::path fetched = UserFolder(UserPlace::Cache).parent_path() / "kioexec/krun/1_0/nas.zip";
    fs::create_directories(fetched.parent_path());
    fs::copy_file("sample.zip", fetched);
    // No leaves the archive as it was: one question and a release. Yes writes it during the
    // logout, so its stamp differs from the one at opening: the session is held, and a second
    // message tells why. In the third round it is written before the logout, which has nothing
    // left to ask, but the stamp kept from the opening still shows the change.
    for (const auto& [answer, isAskedBefore] :
         {std::pair(Button::No, false), {Button::Yes, false}, {Button::Yes, true}}) {
        toldSession.clear();
        const ScriptedUser user({{answer}, {Button::Ok}});
        const auto act = [isBefore = isAskedBefore](CMainFrame& window, uint32_t entry) {
            // Writes "edited0" or "edited1", so the third round differs from what the second has
            // stored in the archive.
            std::ofstream(open(window, entry)) << "edited" << isBefore;
            if (isBefore) WriteBackOpenedItems(window.document(), window.document().current());
            logOut();
        };
        EXPECT_EQ(show(fetched, act), 0);
        const bool isChanged = answer == Button::Yes;
        EXPECT_EQ(toldSession, std::vector<std::string>{isChanged ? "cancel" : "release"});
        EXPECT_EQ(user.said.size(), isChanged ? 2u : 1u) << "where the upload is asked about";
    }
}

// It would be started in vain at the next login. What it has begun is finished first.
TEST_F(SessionEnds, ARequestHoldsTheSessionForItsWorkAndIsNotKeptWithIt) {
    fs::create_directories("out");
    std::ofstream("out/top.txt") << "there already";
    // The first request asks before any work has begun, so there is no progress dialog and nothing
    // is told. The others stop at the file that is already in "out", in the middle of their work:
    // that holds the session, even with the progress window switched off, unless the user has
    // cancelled.
    const struct {
        std::vector<std::string> arguments;  // which lead to a question
        std::vector<std::string> told;
        bool isCancelled = false;  // and does not end all the same
        int showsProgress = 1;
    } cases[] = {{{"--window", "-e", "sample.zip"}, {}},
                 {{"--window", "-e", "out", "sample.zip"}, {"cancel"}},
                 {{"--window", "-e", "out", "sample.zip"}, {"cancel"}, false, 0},
                 {{"--window", "-e", "out", "sample.zip"}, {}, true}};
    for (const auto& one : cases) {
        toldSession.clear();
        WriteProfileInt({"Option", "ArcDlgBox"}, one.showsProgress);
        // Set on the session before the request, so that RestartNever afterwards can only come
        // from the program's answer.
        auto hint = QSessionManager::RestartIfRunning;
        QTimer asker;
        asker.callOnTimeout([&] {
            QWidget* const dialog = QApplication::activeModalWidget();
            if (!dialog) return;
            asker.stop();
            for (QWidget* window : QApplication::topLevelWidgets()) {
                // Cancels the work while its question is still open, the state in which
                // HoldSessionForWork() lets the user go.
                if (one.isCancelled && window->inherits("ProgressDialog")) static_cast<QDialog*>(window)->reject();
            }
            if (auto* session = qApp->findChild<QSessionManager*>()) {
                session->setRestartHint(hint);
                emit qApp->commitDataRequest(*session);
                hint = session->restartHint();
            }
            // Leaves the question unanswered, which ends the request with 1.
            dialog->close();
        });
        asker.start(10);
        EXPECT_EQ(Program(true).run(one.arguments), 1);
        EXPECT_EQ(hint, QSessionManager::RestartNever);
        EXPECT_EQ(toldSession, one.told);
    }
}
