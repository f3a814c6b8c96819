/*
 * Drives a real main window and its document the way a user, an editor and other programs would,
 * then checks the tabs, the questions asked and the bytes in the archives. Most tests run in the
 * same order: make archives in a temporary folder, open them, let settle() finish the background
 * work, take an entry out to a lent copy, and change that copy or move the archive behind the
 * window's back. Then activate(), a command or a request gives the window its occasion to notice.
 * A ScriptedUser has to exist before that moment, because it supplies the answers in order and
 * keeps each message in `said`.
 */
#include "app/frame/main_frame.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QClipboard>
#include <QCloseEvent>
#include <QCoreApplication>
#include <QGuiApplication>
#include <QLabel>
#include <QMenuBar>
#include <QStatusBar>
#include <QTextEdit>
#include <QWheelEvent>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <future>
#include <memory>
#include <optional>
#include <utility>

#include "app/archiver/arc.h"
#include "app/core/application.h"
#include "app/core/look_up.h"
#include "app/core/scripted_user.h"
#include "app/frame/address_bar.h"
#include "app/frame/menu_checks.h"
#include "app/frame/notification_icon.h"
#include "app/frame/tab_bar.h"
#include "app/frame/tab_commands.h"
#include "app/frame/tool_bar.h"
#include "app/operations/moved_copies.h"
#include "app/operations/open_entry.h"
#include "app/operations/release_tab.h"
#include "app/operations/store_files.h"
#include "app/operations/take_transfer.h"
#include "app/operations/transfer.h"
#include "app/operations/transfer_data.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/base/places.h"
#include "common/files/whole_file.h"
#include "common/files/work_folders.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

namespace {

// Holds the application but no window, so that a test can build several windows one after another
// within one run.
class FrameTest : public testing::Test {
protected:
    // Archives without entries need no engine.
    std::string archive(const char* name) const {
        fs::create_directories(folder);
        // The 22 bytes are a complete empty zip: the 4-byte signature of the end record and 18
        // zero bytes for its fields. Each call writes the file again, so a test that calls this
        // just to get the path also renews the file's time, while the content stays the same.
        std::ofstream(folder / name, std::ios::binary) << std::string("PK\5\6") + std::string(18, '\0');
        return folder / name;
    }
    // With one entry of 6 bytes, "late.txt".
    std::string archiveToEdit(const char* name) const {
        fs::create_directories(folder);
        // The stream is a temporary that closes at the end of its statement, so the bytes are on
        // disk before StoreFiles reads them. The tests count on this wherever they write a file in
        // one line.
        std::ofstream(folder / "late.txt") << "packed";
        ArcOperation operation;
        const ArcFile file{.path = folder / name, .type = ArchiveTypeCode::Zip};
        // EXPECT rather than ASSERT, because ASSERT returns without a value and does not compile
        // in a function that returns one.
        EXPECT_TRUE(StoreFiles(file, {folder / "late.txt"}, {}, operation).done());
        return file.path;
    }
    // Lists the archive from disk instead of asking a tab, so it proves what was really written.
    // It looks at entry 0 and thus suits archives with a single entry.
    static int64_t entrySize(const std::string& path) {
        std::shared_ptr<ArcEntryMap> entries;
        ArcFile file{.path = path, .type = ArchiveTypeCode::Zip};
        ArcOperation reading;
        EXPECT_EQ(GetArc().ReadArchiveList(file, reading, entries), ArcDone);
        return (*entries)[0].size;
    }
    // Work goes back and forth: an event may start a look-up in a thread, and its result comes
    // back as another event. Each turn delivers the events and then waits for the threads, and
    // what they posted is handled in the next turn. The wait has no time limit, so a test that
    // blocks these threads must release them before it calls this.
    static void settle() {
        for (int turn = 0; turn < 10; ++turn) {
            QCoreApplication::processEvents();
            LookUpThreads().waitForDone();
        }
    }
    // Returns the answer that the window gave at once, before settle() lets it do the opening. So
    // "opened" is a promise, and the tabs can be checked after the call.
    static QString ask(CMainFrame& window, const char* mode, const std::string& path) {
        const QCborMap answer = window.answerInstance(
            {{"request", "open"}, {"archive", QByteArray::fromStdString(path)}, {"mode", QLatin1String(mode)}});
        settle();
        return answer[QLatin1String("answer")].toString();
    }
    // The user comes back from another program.
    static void activate(CMainFrame& window) {
        // sendEvent delivers the event before it returns, so the window's reaction has begun, and
        // its questions may have been answered, before settle() picks up the rest.
        QEvent event(QEvent::WindowActivate);
        QCoreApplication::sendEvent(&window, &event);
        settle();
    }

    const fs::path folder = fs::temp_directory_path() / "main frame";
    CKAVOROApp application;
};

class MainFrame : public FrameTest {
protected:
    // An editor has the archive's entry open, and the archive is closed.
    std::string lentByClosedTab(const std::string& path) {
        window.openArchives({path});
        settle();
        // Entry 0 is lent out, so the archive at `path` needs at least one entry. The copy
        // outlives the tab, and its path is what the caller gets.
        const std::string lent = TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0);
        // The copy is still as it was packed, so the tab closes without a question; no scripted
        // user is there to answer one.
        EXPECT_TRUE(document.closeTab(document.current()));
        return lent;
    }

    // The order of declaration matters: the window needs the application, which the base class has
    // built by then and destroys later, and `document` refers to a part of the window.
    CMainFrame window{application};
    CKAVORODoc& document = window.document();
};

}  // namespace

TEST_F(MainFrame, CommandsThatNeedAWebSiteAreHiddenWithoutOne) {
    EXPECT_FALSE(window.commands().action(Cmd::CheckForUpdate)->isVisible());
    EXPECT_FALSE(window.commands().action(Cmd::OpenHomePage)->isVisible());
}

TEST_F(MainFrame, EveryCommandHasItsHandler) {
    for (const CommandRow& row : commandRows) {
        const Cmd command{row.number};
        if (!window.commands().action(command)->isVisible()) continue;  // those that need a web site
        // Fails in both directions: a row with the rule "never" must have no handler, and every
        // other visible row must have one.
        EXPECT_EQ(window.commands().isBound(command), std::string_view(row.rule) != "never")
            << row.number << " " << row.menuText << ": does the window's constructor call its Bind function?";
    }
}

TEST_F(MainFrame, LeavingATabOffersItsEditedEntries) {
    const std::string other = archive("other.zip");
    const fs::path copy = folder / "note.txt";
    std::ofstream(copy) << "packed";
    ArcOperation operation;
    const ArcFile file{.path = folder / "edited.zip", .type = ArchiveTypeCode::Zip};
    ASSERT_TRUE(StoreFiles(file, {copy}, {}, operation).done());
    window.openArchives({other, file.path});
    settle();
    TabData& edited = document.current();
    const uint32_t entry = edited.entries->find("note.txt");
    ASSERT_NE(entry, ArcEntryMap::None);
    // The opened item is entered by hand, so the editor's copy is the test's own file. `packed`
    // holds the entry as the listing has it.
    edited.openedItems = {{.entry = "note.txt", .file = copy, .packed = (*edited.entries)[entry]}};
    // The answers are used up in order: Cancel for the first attempt to leave the tab, Yes for the
    // second.
    ScriptedUser user({{Button::Cancel}, {Button::Yes}});

    std::ofstream(copy) << "first";
    // With two tabs, one step leads to the other one, so this is an attempt to leave the edited
    // tab.
    window.findChild<CMyTabCtrl*>()->step(1);
    EXPECT_EQ(&document.current(), &edited) << "Cancel keeps the tab";
    // Sizes tell the versions apart: "packed" has 6 bytes, "first" 5 and "the second" 10, so the
    // 10 below proves that the latest save was packed.
    std::ofstream(copy) << "the second";
    window.findChild<CMyTabCtrl*>()->step(1);
    EXPECT_NE(&document.current(), &edited);
    EXPECT_EQ((*edited.entries)[edited.entries->find("note.txt")].size, 10);
}

TEST_F(MainFrame, AnArchiveIsOpenedBehindTheTabWhoseEditIsPutOff) {
    window.openArchives({archiveToEdit("late.zip")});
    settle();
    const TabData& edited = document.current();
    std::ofstream(TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0)) << "saved late";
    // Opening the other archive would bring it to the front and leave the edited tab. Cancel keeps
    // the user there, yet the new archive still gets its tab.
    const ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
    const std::string other = archive("other.zip");
    window.openArchives({other});
    settle();
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_EQ(&document.current(), &edited);
    EXPECT_TRUE(document.findTab(other));
}

TEST_F(MainFrame, AnArchiveThatWasMovedIsOpenedInItsTabAndGetsItsEdits) {
    // Two folders down, the window does not find the archive by itself: in the second round
    // activate() ends in messages instead of following it. A move into a folder directly below is
    // followed, as the next test shows.
    const std::string renamed = folder / "far/away/renamed.zip";
    fs::create_directories(folder / "far/away");
    // In the first round the window hears of the move when the archive is opened at its new place.
    // In the second it has already looked for it at the old path, and the user has cancelled the
    // last message, which must not lose the edits.
    for (const bool isMissed : {false, true}) {
        SCOPED_TRACE(isMissed);
        const std::string path = archiveToEdit("late.zip");
        window.openArchives({path, archive("other.zip")});
        settle();
        document.selectTab(*document.findTab(path));
        settle();  // the look at its file
        const std::string copy = TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0);
        std::ofstream(copy) << "saved late";
        // A new file beside the lent copy, as an export from the editor would leave it. It is
        // asked about separately and becomes an entry of its own.
        std::ofstream(copy + ".pdf") << "exported";
        fs::rename(path, renamed);
        if (isMissed) {
            const ScriptedUser user({{Button::Ok}, {Button::Cancel}});
            activate(window);
            EXPECT_EQ(user.said.size(), 2u);
        }
        // The answers go to the changed entry first and to the new file second. The user of the
        // block above is gone by now, so the two scripts do not mix.
        const ScriptedUser user({{Button::Yes}, {Button::Yes}});
        window.openArchives({renamed});
        settle();
        ASSERT_EQ(user.said.size(), 2u);
        EXPECT_TRUE(user.said[0].startsWith(Tr(Str::OpenedFileChangedUpdateQuestion, "late.txt")));
        EXPECT_TRUE(user.said[1].contains("late.txt.pdf"));
        EXPECT_EQ(document.current().path, renamed);
        const ArcEntryMap& entries = *document.current().entries;
        EXPECT_EQ(entries[entries.find("late.txt")].size, 10);
        EXPECT_NE(entries.find("late.txt.pdf"), ArcEntryMap::None);
        // Still two: the archive was opened in the tab that it had under its old path, not in a
        // third one.
        EXPECT_EQ(document.tabs().size(), 2u);
        // With nullptr there is no tab to spare, so all of them close, which also leaves the
        // window empty for the second round.
        EXPECT_TRUE(document.closeOtherTabs(nullptr)) << "and nothing is left to ask";
        fs::remove(renamed);
    }
}

TEST_F(MainFrame, AnArchiveThatIsRenamedOrMovedNearbyStaysInItsTabAndGetsItsEdits) {
    std::string path = archiveToEdit("0.zip");
    window.openArchives({path});
    settle();
    // One copy serves all the rounds, as an editor that stays open and saves again and again into
    // the same file.
    const std::string copy = TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0);
    fs::create_directories(folder / "done");
    // Each row moves the archive on from where the row before left it and then gives the window
    // another occasion to notice. The row that closes the tabs has to be the last, because nothing
    // is open after it.
    const struct {
        const char* now;
        std::function<void()> comeBack;
    } ways[] = {
        {"1.zip", [&] { activate(window); }},
        {"done/1.zip", [&] { activate(window); }},
        {"done/2.zip", [&] { window.commands().action(Cmd::Refresh)->trigger(); }},
        {"2.zip", [&] { window.commands().action(Cmd::TestArchive)->trigger(); }},
        {"3.zip", [&] { document.closeOtherTabs(nullptr); }},
    };
    std::string saved = "saved late";
    for (const auto& [now, comeBack] : ways) {
        const std::string renamed = folder / now;
        std::ofstream(copy) << saved;
        fs::rename(path, renamed);
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        comeBack();
        settle();
        ASSERT_FALSE(user.said.empty());
        EXPECT_TRUE(user.said[0].startsWith(Tr(Str::OpenedFileChangedUpdateQuestion, "late.txt")));
        EXPECT_EQ(entrySize(renamed), saved.size());
        path = renamed;
        // Each round saves 6 bytes more, so the sizes run 10, 16, 22, 28 and 34, and an archive
        // that kept the edit of the round before would not pass.
        saved += " again";
    }
    EXPECT_TRUE(document.current().isFree());
}

TEST_F(MainFrame, ATestDoesNotCountTheArchiveAmongItsDamagedItems) {
    fs::create_directories(folder);
    // `seq 2000` gives 8893 bytes. The tar has a header of 512 bytes before them, so cutting it at
    // 3000 leaves 2488 bytes of the entry: the list can show its name, but its content ends too
    // early. The quotes are needed because the folder's name has a space.
    const std::string make =
        "cd '" + folder.string() + "' && seq 2000 > a && tar cf cut.tar a && truncate -s 3000 cut.tar";
    ASSERT_EQ(std::system(make.c_str()), 0);
    {
        const ScriptedUser user;  // hears of the damage
        window.openArchives({folder / "cut.tar"});
        settle();
    }
    QString verdict;
    // Has to be set up before the command is triggered, since the log appears while the command
    // runs. The text is taken before the log is closed.
    WhenDialogOpens([&](QWidget* log) {
        verdict = log->findChild<QTextEdit*>("verdict")->toPlainText();
        log->close();
    });
    window.commands().action(Cmd::TestArchive)->trigger();
    settle();
    // Expects a count of one item, the damaged entry, without the archive itself. The line break
    // before the 1 keeps a number such as 11 from matching.
    EXPECT_TRUE(verdict.contains("\n1 個の項目")) << verdict.toStdString();
}

TEST_F(MainFrame, WhoeverPacksAnArchiveIsToldWhatItLacks) {
    const std::string path = archiveToEdit("a.zip");
    window.openArchives({path});
    settle();
    // Asks without settle(), so the reply tells the state at the moment of the request. An
    // untouched copy gives "nothing", a saved one that is not yet packed "edits", and one saved
    // after its tab was closed "closed".
    const auto lacking = [&] {
        const QCborMap request = {{"request", "lacking"}, {"archive", QByteArray::fromStdString(path)}};
        return window.answerInstance(request)[QLatin1String("answer")].toString();
    };
    const std::string copy = TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0);
    EXPECT_EQ(lacking(), "nothing");
    std::ofstream(copy) << "saved";
    EXPECT_EQ(lacking(), "edits");
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    // Closing asks about the saved copy, and Yes packs it. The save after that belongs to an
    // archive without a tab.
    ASSERT_TRUE(document.closeTab(document.current()));
    std::ofstream(copy) << "saved once more";
    EXPECT_EQ(lacking(), "closed");
}

TEST_F(MainFrame, WhatHangsOnAnArchiveFollowsItsNewNameAlsoWithoutEdits) {
    const std::string path = archiveToEdit("a.zip"), renamed = folder / "b.zip";
    window.openArchives({path});
    settle();
    window.list().selectPaths({"late.txt"});
    // What lands on the clipboard names its archive by path, so it would point to nothing after
    // the rename if it did not follow.
    window.commands().action(Cmd::CopyEntries)->trigger();
    fs::rename(path, renamed);
    // Has no answers, since no question is expected; it shows that the rename is followed in
    // silence.
    const ScriptedUser user;
    window.commands().action(Cmd::Refresh)->trigger();
    settle();
    EXPECT_TRUE(user.said.empty());
    EXPECT_EQ(document.current().path, renamed);
    EXPECT_TRUE(window.windowTitle().contains("b.zip"));
    // While this process owns the clipboard, Qt hands back the very object that was put there, so
    // the cast can reach the transfer and its archive's path.
    const auto* copied = qobject_cast<const TransferData*>(QGuiApplication::clipboard()->mimeData());
    ASSERT_TRUE(copied);
    EXPECT_EQ(copied->transfer().archive, renamed);
}

TEST_F(MainFrame, ArchivesThatHaveExchangedTheirNamesKeepTheirTabsAndEdits) {
    const std::string first = archiveToEdit("1.zip"), second = folder / "2.zip";
    // Both archives have the same bytes, so neither content nor size can tell which is which after
    // the exchange.
    fs::copy_file(first, second);
    window.openArchives({first, second});
    settle();
    // The reference stays with one tab through all the rounds, while `edited.path` switches
    // between the two names.
    TabData& edited = *document.findTab(first);
    document.selectTab(edited);
    settle();
    const std::string copy = TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0);
    const std::function<void()> waysBack[] = {
        [&] { activate(window); },
        [&] { window.openArchives({edited.path}); },
        [&] { document.closeOtherTabs(nullptr); },
    };
    std::string saved = "saved late";
    for (const auto& comeBack : waysBack) {
        // `before` is where the edited archive lies now and `other` where the exchange puts it:
        // from 1.zip to 2.zip in the first round, back in the second, and to 2.zip again in the
        // third.
        const std::string before = edited.path, other = before == first ? second : first;
        std::ofstream(copy) << saved;
        // An exchange needs a spare name, because a rename onto an existing file would replace it.
        fs::rename(first, folder / "aside");
        fs::rename(second, first);
        fs::rename(folder / "aside", second);
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        comeBack();
        settle();
        EXPECT_EQ(user.said.size(), 1u);
        EXPECT_EQ(entrySize(other), saved.size());
        EXPECT_EQ(entrySize(before), 6) << "the other archive has its entry";
        saved += " again";
    }
}

TEST_F(MainFrame, AnArchiveWhoseNameASyncProgramHasComposedStaysInItsTabAndGetsItsEdits) {
    // The same visible name in two spellings: one composed character here, and a base character
    // with a combining mark below. Their bytes differ, so to the file system this is a rename.
    const std::string composed = folder / "\u30AC.zip";
    for (const bool isEdited : {false, true}) {
        SCOPED_TRACE(isEdited);
        const std::string path = archiveToEdit("\u30AB\u3099.zip");
        window.openArchives({path});
        settle();
        if (isEdited) std::ofstream(TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0)) << "saved late";
        fs::rename(path, composed);
        // Without its stamp the tab has to recognise the archive under the new spelling by other
        // means. The round with the edit keeps the stamp, so both cases are covered.
        if (!isEdited) document.current().stamp = {};  // a command has just failed
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        activate(window);
        EXPECT_EQ(user.said.size(), isEdited ? 1u : 0u);
        EXPECT_EQ(document.current().path, composed);
        // "packed" has 6 bytes and "saved late" 10, so the size shows whether the edit went in.
        EXPECT_EQ(entrySize(composed), isEdited ? 10 : 6);
        EXPECT_TRUE(document.closeTab(document.current()));
        fs::remove(composed);
    }
}

// Another tab may show an archive of a network that is gone.
TEST_F(MainFrame, ADiskThatDoesNotAnswerKeepsNobodyWaitingAtEachEdit) {
    window.openArchives({archiveToEdit("1.zip"), archive("2.zip")});
    settle();
    document.selectTab(*document.tabs().front());
    settle();
    TakeOutForOpening(document, &window, {0}, OpenFor::Showing);
    std::promise<void> awake;
    const std::shared_future<void> isAwake = awake.get_future().share();
    // Fills the whole pool with tasks that wait for `awake`. Any look-up started after this stays
    // in the queue, just as if its disk did not answer.
    for (int thread = 0; thread < LookUpThreads().maxThreadCount(); ++thread)
        LookUpThreads().start([isAwake] { isAwake.wait(); });
    // With no patience at all, the first look gives up at once, and the document learns that this
    // disk does not answer.
    const auto patience = std::exchange(longestLookUp, {});
    EXPECT_FALSE(document.followExchanged());
    // From here on, a wait for the blocked threads would last the full 10 seconds. Staying below
    // that, over a second look and a command, shows that the same disk is not waited for again.
    longestLookUp = std::chrono::seconds(10);
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_FALSE(document.followExchanged());
    window.commands().action(Cmd::SelectAll)->trigger();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, longestLookUp) << "it waits for the same disk again";
    longestLookUp = patience;
    // Releases the threads, without which everything that waits for the pool would hang. There are
    // only EXPECTs since they were blocked, so a failure above cannot skip this line.
    awake.set_value();
}

// The others may lie far away, and there may be many.
TEST_F(MainFrame, ACommandAsksOnlyTheDiskOfTheShownArchiveWhichIsThere) {
    window.openArchives({archiveToEdit("1.zip"), archiveToEdit("2.zip")});
    settle();
    const TabData &other = *document.tabs().front(), &shown = document.current();
    ASSERT_NE(&other, &shown);
    fs::rename(other.path, folder / "3.zip");
    window.commands().action(Cmd::InvertSelection)->trigger();
    // The shown archive is in its place, so the command went no further, and the other tab still
    // has its old path although its file is now 3.zip.
    EXPECT_EQ(other.path, folder / "1.zip");
    // Now the shown one is away too. The same command has to search, and that search also finds
    // the new name of the other archive.
    fs::rename(shown.path, folder / "4.zip");
    window.commands().action(Cmd::InvertSelection)->trigger();
    EXPECT_EQ(other.path, folder / "3.zip");
    EXPECT_EQ(shown.path, folder / "4.zip");
}

TEST_F(MainFrame, AnEditGoesIntoTheArchiveThatHasTheNameWhenTheOldOneBecameABackup) {
    const std::string path = archiveToEdit("a.zip"), backup = folder / "a.bak";
    fs::copy_file(path, backup);
    window.openArchives({path, backup});
    settle();
    document.selectTab(*document.findTab(path));
    settle();
    std::ofstream(TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0)) << "saved late";
    // The rename replaces the old backup, and the copy then puts a new file under the first name.
    // The file that the tab had opened is now a.bak, yet the edit has to go to a.zip. In an
    // exchange of names it is the other way round, and the edit follows its file.
    fs::rename(path, backup);
    fs::copy_file(backup, path);
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    activate(window);
    settle();
    EXPECT_EQ(entrySize(path), 10);
    EXPECT_EQ(entrySize(backup), 6);
}

TEST_F(MainFrame, WhatAnEditorSavesAfterTheArchiveWasClosedIsOfferedWhenItComesBack) {
    const std::string path = archiveToEdit("late.zip");
    const std::string lent = lentByClosedTab(path);

    std::ofstream(lent) << "saved late";
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    window.openArchives({path});
    settle();
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].startsWith(Tr(Str::OpenedFileChangedUpdateQuestion, "late.txt")));
    // Yes packed the late save: 10 bytes instead of the 6 it had.
    EXPECT_EQ((*document.current().entries)[0].size, 10);
    EXPECT_TRUE(document.closeTab(document.current())) << "and nothing is left to ask";
}

TEST_F(MainFrame, WhatAnEditorSavesAfterTheArchiveWasClosedIsOfferedInWhicheverWindowShowsItNext) {
    const std::string path = archiveToEdit("late.zip");
    const std::string lent = lentByClosedTab(path);
    std::ofstream(lent) << "saved late";

    InstanceChannel channel;  // the window as another program sees it
    ASSERT_TRUE(channel.listen([this](const QCborMap& request) { return window.answerInstance(request); }));
    const fs::path sockets = UserFolder(UserPlace::Runtime);
    // The socket bears the number of this process. A link under another number, 1, lets a second
    // window in the same process reach the first as though it were another program.
    fs::create_symlink(sockets / std::to_string(getpid()), sockets / "1");
    CMainFrame next(application);
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    next.openArchives({path});
    // The second window learns of the late save through the socket, for which settle() does not
    // wait.
    EXPECT_TRUE(WaitFor([&] { return !user.said.empty(); }));
    settle();
    EXPECT_EQ((*next.document().current().entries)[0].size, 10);
    EXPECT_TRUE(next.document().closeTab(next.document().current())) << "and nothing is left to ask";
    // Checked after closing the tab, so it also shows that the close brought no second question.
    EXPECT_EQ(user.said.size(), 1u);
    // create_symlink throws if the name exists, so the link has to go before another test makes it
    // in the same folder.
    fs::remove(sockets / "1");
}

TEST_F(MainFrame, WhatAnEditorSavesOfAnEntryThatHasMovedToAnotherWindowIsOfferedThere) {
    InstanceChannel channel;  // the window as another program sees it
    ASSERT_TRUE(channel.listen([this](const QCborMap& request) { return window.answerInstance(request); }));
    const fs::path sockets = UserFolder(UserPlace::Runtime);
    fs::create_symlink(sockets / std::to_string(getpid()), sockets / "1");
    // The receiving window shows just the target archive in the first round, and in the second
    // also the one the entry comes from. In both, the question has to follow the entry, not its
    // former archive.
    for (const bool showsBoth : {false, true}) {
        SCOPED_TRACE(showsBoth);
        window.openArchives({archiveToEdit(showsBoth ? "both.zip" : "from.zip")});
        settle();
        TabData& from = document.current();
        const std::string lent = TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0);

        CMainFrame next(application);
        if (showsBoth) next.openArchives({from.path});
        next.openArchives({archive("to.zip")});
        settle();
        Transfer transfer{.archive = from.path, .entries = {from.entries->nameOf(0)}, .move = true};
        // Hides the fixture's `folder` from here to the end of the round: this is a folder inside
        // the target archive, not a path on disk.
        const std::string folder = showsBoth ? "second" : "first";
        transfer.target = {Transfer::Target::InArchive, &next.document().current(), folder};
        EXPECT_TRUE(TakeTransfer(next.document(), &next, transfer));
        // The editor saves after the move, still into the copy it got from the first window.
        std::ofstream(lent) << "saved late";
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        // The window that lent the entry is visited first and has to stay silent. If it asked, it
        // would use up the one answer meant for the other window.
        activate(window);
        EXPECT_TRUE(user.said.empty()) << "the entry is no longer there";
        activate(next);
        ASSERT_EQ(user.said.size(), 1u);
        const std::string moved = folder + "/late.txt";
        EXPECT_TRUE(user.said[0].startsWith(Tr(Str::OpenedFileChangedUpdateQuestion, moved.c_str())));
        const ArcEntryMap& entries = *next.document().current().entries;
        EXPECT_EQ(entries[entries.find(moved)].size, 10);
    }
    fs::remove(sockets / "1");
}

TEST_F(MainFrame, WhileAQuestionStandsTheStatusBarTellsOfNoListing) {
    window.openArchives({archiveToEdit("late.zip")});
    settle();
    std::ofstream(TakeOutForOpening(document, &window, {0}, OpenFor::Showing).at(0)) << "saved late";
    const auto* status = window.statusBar()->findChild<QLabel*>("1");
    ASSERT_TRUE(status);
    // Stays without a value if no question appears, which an empty text could not be told from.
    std::optional<QString> shown;
    WhenDialogOpens([&](QWidget* question) {
        shown = status->text();
        // Closing the question without a choice ends it, so that ask() can return.
        question->close();
    });
    ask(window, "here", archive("other.zip"));  // listed before the one whose place it takes may go
    ASSERT_TRUE(shown);
    EXPECT_FALSE(shown->contains(Tr(Str::FetchingFileList))) << shown->toStdString();
}

TEST_F(MainFrame, WhatComesWithATabIsOfferedAlsoWhereItsArchiveWasClosedBefore) {
    const std::string path = archiveToEdit("moved.zip");
    const std::string older = lentByClosedTab(path);

    // A document of its own stands for the other window from which the tab comes.
    CKAVORODoc other{AskBeforeRelease};
    ASSERT_TRUE(other.openArchive(path, other.current()));
    const std::string lent = TakeOutForOpening(other, nullptr, {0}, OpenFor::Showing).at(0);
    {
        // The block keeps `copies` alive until settle() has let the window open the archive and
        // take over what came with it.
        const MovedCopies copies = LeaveCopies(other.current());
        window.answerInstance({{"request", "open"},
                               {"archive", QByteArray::fromStdString(path)},
                               {"mode", "here"},
                               {"copies", QByteArray::fromStdString(copies.folder)}});
        settle();
    }
    std::ofstream(lent) << "saved late";
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    activate(window);
    const QString question = Tr(Str::OpenedFileChangedUpdateQuestion, "late.txt");
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].startsWith(question));
    EXPECT_EQ((*document.current().entries)[0].size, 10);
    // The copy from the tab that was closed first has not been forgotten over the newer one: its
    // save brings a question of its own.
    std::ofstream(older) << "saved in the copy from before";
    activate(window);
    ASSERT_EQ(user.said.size(), 2u);
    EXPECT_TRUE(user.said[1].startsWith(question));
}

TEST_F(MainFrame, OtherProgramsChooseTheTab) {
    window.openArchives({archive("one.zip")});
    EXPECT_EQ(ask(window, "tab", archive("two.zip")), "opened");
    ASSERT_EQ(document.tabs().size(), 2u);
    // The mode "tab" adds a tab behind the shown one, while "here" below puts the archive in place
    // of the shown one, so the number of tabs stays at two.
    EXPECT_EQ(document.current().path, archive("one.zip")) << "the user is not taken away";
    EXPECT_EQ(ask(window, "here", archive("three.zip")), "opened");
    EXPECT_EQ(document.tabs().size(), 2u);
    EXPECT_EQ(document.current().path, archive("three.zip"));

    // With a limit of two, "plain" has to close a tab to make room. The tabs are three.zip and
    // two.zip, the user comes from three.zip, so two.zip goes.
    WriteProfileInt({"Option", "MaxTab"}, 2);
    EXPECT_EQ(ask(window, "plain", archive("four.zip")), "opened");
    ASSERT_EQ(document.tabs().size(), 2u);
    EXPECT_FALSE(document.findTab(archive("two.zip"))) << "not the one that the user has just left";
    TabData& unsaved = *document.findTab(archive("three.zip"));
    // Marked as untitled, three.zip cannot give up its place, and four.zip is the one being shown,
    // so nothing is left to close for five.zip.
    unsaved.isNew = true;
    EXPECT_EQ(ask(window, "plain", archive("five.zip")), "full");
    EXPECT_EQ(ask(window, "plain", archive("three.zip")), "opened") << "it has a tab already";
    EXPECT_EQ(TabLimitText(document), Tr(Str::TooManyTabs));
    unsaved.isNew = false;
    EXPECT_NE(TabLimitText(document), Tr(Str::TooManyTabs)) << "there is no untitled archive to save";
    unsaved.isNew = true;
    document.findTab(archive("four.zip"))->isNew = true;
    ScriptedUser user;
    // Both tabs are untitled now, so five.zip and six.zip find no room, while three.zip already
    // has its tab. That makes one message, which ends with the number of archives left out, 2.
    window.openArchives({archive("five.zip"), archive("three.zip"), archive("six.zip")});
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].startsWith(Tr(Str::TooManyTabs)));
    EXPECT_TRUE(user.said[0].endsWith("2"));
    EXPECT_EQ(document.tabs().size(), 2u);
    // Takes the limit out of the profile, so that it does not outlast the test.
    DeleteProfileValue({"Option", "MaxTab"});
}

TEST_F(MainFrame, ArchivesThatComeTogetherDoNotCloseOneAnother) {
    WriteProfileInt({"Option", "MaxTab"}, 3);
    window.openArchives({archive("old.zip")});
    ScriptedUser user;
    // The limit is three: old.zip gives way, the first three archives take the places, and the
    // fourth is reported instead of pushing out one that came with it.
    window.openArchives({archive("one.zip"), archive("two.zip"), archive("three.zip"), archive("four.zip")});
    ASSERT_EQ(document.tabs().size(), 3u);
    for (const char* name : {"one.zip", "two.zip", "three.zip"}) EXPECT_TRUE(document.findTab(archive(name))) << name;
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].endsWith("1")) << "has not been opened";

    EXPECT_EQ(ask(window, "plain", archive("five.zip")), "opened") << "the first of several from another program";
    // At the limit, "tab" does not close anything, in contrast to "plain" just before it.
    // Otherwise six.zip could push out five.zip, which came with it.
    EXPECT_EQ(ask(window, "tab", archive("six.zip")), "full") << "the next goes with it into a window of their own";
    EXPECT_TRUE(document.findTab(archive("five.zip")));
    DeleteProfileValue({"Option", "MaxTab"});
}

TEST_F(MainFrame, ArchivesThatWaitForTheirTabsCountAsWell) {
    WriteProfileInt({"Option", "MaxTab"}, 3);
    window.openArchives({archive("old.zip")});
    // Unlike ask(), this does not call settle(), so the accepted archives pile up without tabs,
    // and the window has to count them as well.
    const auto handOver = [&](const char* name, const char* mode) {
        const QByteArray path = QByteArray::fromStdString(archive(name));
        const QCborMap answer = window.answerInstance({{"request", "open"}, {"archive", path}, {"mode", mode}});
        return answer[QLatin1String("answer")].toString();
    };
    // The limit is three and old.zip has a tab, so one.zip and two.zip take the last places by
    // promise alone.
    EXPECT_EQ(handOver("one.zip", "plain"), "opened");
    EXPECT_EQ(handOver("two.zip", "tab"), "opened");
    EXPECT_EQ(handOver("three.zip", "tab"), "full") << "the window has had no time to open the others";
    EXPECT_EQ(handOver("one.zip", "plain"), "opened") << "will have a tab";
    // The same end record of 22 bytes, but with 1 as the number of this volume. Volumes count from
    // 0, so one more comes before it, and one.z01 belongs to the same archive and needs no further
    // place.
    std::ofstream(folder / "one.zip", std::ios::binary) << "PK\5\6\1" + std::string(17, '\0');  // the last volume
    EXPECT_EQ(handOver("one.z01", "tab"), "opened") << "another volume of it";
    settle();
    EXPECT_EQ(document.tabs().size(), 3u);
    for (const char* name : {"old.zip", "one.zip", "two.zip"}) EXPECT_TRUE(document.findTab(archive(name))) << name;
    EXPECT_EQ(handOver("four.zip", "plain"), "opened") << "nothing waits any more";
    settle();
    DeleteProfileValue({"Option", "MaxTab"});
}

TEST_F(MainFrame, TheVolumesOfADamagedArchiveThatWaitTellItOnce) {
    const ScriptedUser user;
    // archive() gives the path, and this write replaces the empty zip with seven bytes that are no
    // zip. The other two volumes are named in the requests but not created.
    std::ofstream(archive("damaged.zip")) << "nothing";
    for (const char* name : {"damaged.zip", "damaged.z01", "damaged.z02"}) {
        const QByteArray path = QByteArray::fromStdString(folder / name);
        window.answerInstance({{"request", "open"}, {"archive", path}});
    }
    settle();
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(document.current().isFree());
}

TEST_F(MainFrame, AnArchiveFromAnotherDisplayIsLeftToTheWindowsThere) {
    const QByteArray before = qgetenv("DISPLAY");
    qputenv("DISPLAY", ":0");
    const QCborMap answer = window.answerInstance({{"request", "open"},
                                                   {"archive", QByteArray::fromStdString(archive("remote.zip"))},
                                                   {"display", QByteArray("localhost:10.0")}});
    // qgetenv gives a null array for a variable that was not set, and putting that back would
    // leave an empty variable instead of none. The old value returns before settle(), so later
    // work sees the real display.
    before.isNull() ? qunsetenv("DISPLAY") : qputenv("DISPLAY", before);
    settle();
    EXPECT_EQ(answer[QLatin1String("answer")].toString(), "elsewhere");
    EXPECT_TRUE(document.current().isFree());
}

TEST_F(MainFrame, ComingBackNoticesWhatOthersDidToTheArchive) {
    const std::string path = archive("changing.zip");
    window.openArchives({path});
    int listings = 0;
    // Counts the listings, so that a visit that found nothing new can be told from one that read
    // the archive again.
    QObject::connect(&document, &CKAVORODoc::listingChanged, [&] { ++listings; });
    activate(window);
    EXPECT_EQ(listings, 0);
    // Moves the time by 5 seconds without touching the content. A quick rewrite might fall within
    // the precision of the file's time and go unnoticed.
    fs::last_write_time(path, fs::last_write_time(path) + std::chrono::seconds(5));
    activate(window);
    EXPECT_EQ(listings, 1);
    if (geteuid() != 0) {  // root may write everything
        EXPECT_TRUE(window.commands().action(Cmd::AddFiles)->isEnabled());
        // Replaces all permissions with the owner's right to read. The file can still be removed
        // below, since that depends on the rights of its folder.
        fs::permissions(path, fs::perms::owner_read);
        activate(window);
        EXPECT_TRUE(window.windowTitle().contains(Tr(Str::WriteProtectedMark)));
        EXPECT_FALSE(window.commands().action(Cmd::AddFiles)->isEnabled());
    }
    fs::remove(path);
    ScriptedUser user;
    activate(window);
    // Compares the whole list, so one message and no other is allowed.
    EXPECT_EQ(user.said, std::vector{Tr(Str::NamedItemNotFound, path)});
    EXPECT_TRUE(document.current().isFree());
}

TEST_F(MainFrame, AnArchiveWhoseFolderWasRenamedIsNotCalledMissingWithTheShownOne) {
    const std::string moved = folder / "2026/moved.zip", gone = archive("gone.zip");
    fs::create_directories(folder / "2026");
    fs::rename(archiveToEdit("moved.zip"), moved);
    window.openArchives({moved, gone});
    settle();
    // Both archives vanish from their paths, but moved.zip can be found in the renamed folder. It
    // must be followed and left out of the message, and it becomes the shown one when the tab of
    // gone.zip closes.
    fs::rename(folder / "2026", folder / "2027");
    fs::remove(gone);
    const ScriptedUser user;
    activate(window);
    EXPECT_EQ(user.said, std::vector{Tr(Str::NamedItemNotFound, gone)});
    EXPECT_EQ(document.current().path, folder / "2027/moved.zip");
}

TEST_F(MainFrame, ADownloadThatStillRunsIsCalledDamagedOnce) {
    std::error_code trouble;
    const std::string path = archiveToEdit("arriving.zip"), whole = ReadWholeFile(path, SIZE_MAX, trouble).value();
    // Puts the first `size` bytes of the archive on disk and sets the file's time to now plus
    // `written`, which lets the test choose how fresh the download looks.
    const auto arrive = [&](size_t size, std::chrono::hours written) {
        std::ofstream(path, std::ios::binary) << whole.substr(0, size);
        fs::last_write_time(path, fs::file_time_type::clock::now() + written);
    };
    arrive(whole.size() / 3, std::chrono::hours(0));
    ScriptedUser user;
    window.openArchives({path});
    settle();
    ASSERT_EQ(user.said.size(), 1u);
    // The file has changed and is still cut short, but its time says that it is being written, so
    // the user is not told a second time.
    arrive(whole.size() / 2, std::chrono::hours(1));  // as new as can be, however slow this machine is
    activate(window);
    EXPECT_EQ(user.said.size(), 1u);
    auto* const again = window.findChild<QTimer*>("arrival");
    ASSERT_TRUE(again && again->isActive()) << "the rest may come while the user looks at the list";
    window.show();
    window.activateWindow();
    // The activation comes from the window system some time later, so it has to be waited for.
    // settle() then uses up the look that it causes before the rest arrives, so what is found
    // afterwards comes from the timer.
    ASSERT_TRUE(WaitFor([&] { return window.isActiveWindow(); }));
    settle();
    // A time an hour back marks the download as finished.
    arrive(whole.size(), std::chrono::hours(-1));
    // Starts the timer anew with no delay, which spares the test its usual interval.
    again->start(0);
    EXPECT_TRUE(WaitFor([&] { return document.current().entries->size() == 1; }));
    EXPECT_EQ(user.said.size(), 1u);
}

TEST_F(MainFrame, ALostDiskIsToldOfOnce) {
    window.openArchives({archive("a.zip"), archive("b.zip"), archive("edited.zip"), archive("c.zip")});
    // Lies outside `folder`, because that is removed as a whole below while the editor's copy has
    // to survive.
    const fs::path copy = fs::temp_directory_path() / "edited.txt";
    std::ofstream(copy) << "edited";
    TabData& edited = *document.findTab(folder / "edited.zip");
    edited.openedItems = {{.entry = "edited.txt", .file = copy}};
    fs::remove_all(folder);
    // The messages are counted over all three visits. Ok and Ok are spent on the first ones,
    // Cancel keeps the edited archive, and later visits must not add a fourth.
    ScriptedUser user({{Button::Ok}, {Button::Ok}, {Button::Cancel}});
    activate(window);
    ASSERT_GE(user.said.size(), 2u) << "the lost ones together, then the one with the edited entry";
    EXPECT_TRUE(user.said[0].contains("a.zip\n") && user.said[0].contains("c.zip"));
    ASSERT_EQ(document.tabs().size(), 1u);
    activate(window);
    activate(window);
    EXPECT_EQ(&document.current(), &edited);
    EXPECT_EQ(user.said.size(), 3u) << "the user keeps it, and is not asked for ever";
}

TEST_F(MainFrame, WhatIsWrongWithManyLostArchivesFitsOnTheScreen) {
    std::vector<std::string> many;
    // Twelve archives are two more than the names that the message shows.
    for (int i = 0; i < 12; ++i) many.push_back(archive((std::to_string(i) + ".zip").c_str()));
    window.openArchives(many);
    fs::remove_all(folder);
    ScriptedUser user;
    activate(window);
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_EQ(user.said[0].count('\n'), 10) << "ten names and the sentence that ends behind them";
}

TEST_F(MainFrame, ALostArchiveThatIsBackStaysOpen) {
    const std::string path = archive("a.zip");
    // Lies in the same folder, but its name has no ending like .zip, and the window reports the
    // archive as lost instead of following it.
    const fs::path away = folder / "away";
    window.openArchives({path});
    fs::rename(path, away);
    bool isTold = false;
    // The file returns while the message still stands, so the window has to look once more after
    // the user has answered and before it gives up the tab.
    WhenDialogOpens([&](QWidget* box) {
        isTold = true;
        fs::rename(away, path);  // as after a suspend, when the disks come back one by one
        box->close();
    });
    activate(window);
    EXPECT_TRUE(isTold);
    EXPECT_TRUE(document.findTab(path));
}

TEST_F(FrameTest, BarsComeBackAsTheyWereLeft) {
    const std::vector<int> buttons = {static_cast<int>(Cmd::Extract), 0, static_cast<int>(Cmd::ShowOptions)};
    {
        CMainFrame window(application);
        EXPECT_EQ(window.findChild<CMainToolBar*>()->buttons(), CommandTable::commandsIn(CommandMenu::Bar));
        window.findChild<CMainToolBar*>()->setButtons(buttons);
        // Each of the three is switched once. The second window below finds the address bar
        // hidden, the bars locked and the tabs off, so a new profile starts with the opposite.
        window.commands().action(Cmd::ToggleAddressBar)->trigger();
        window.commands().action(Cmd::LockBars)->trigger();
        window.commands().action(Cmd::ToggleTabWindow)->trigger();
        // The first window has to be closed, and gone at the end of the block, before the second
        // one is built from what it left in the profile.
        EXPECT_TRUE(window.close());
    }
    CMainFrame window(application);
    const auto isChecked = [&](Cmd command) {
        // Whether an action is checked is brought up to date by update(), so asking without it
        // could return an old state.
        window.commands().update();
        return window.commands().action(command)->isChecked();
    };
    EXPECT_EQ(window.findChild<CMainToolBar*>()->buttons(), buttons);
    EXPECT_TRUE(window.addressBar().isHidden());
    EXPECT_FALSE(isChecked(Cmd::ToggleAddressBar));
    EXPECT_TRUE(isChecked(Cmd::LockBars));
    EXPECT_FALSE(isChecked(Cmd::ToggleTabWindow));

    window.openArchives({archive("one.zip"), archive("two.zip")});
    EXPECT_EQ(window.document().tabs().size(), 1u) << "without tabs the next archive takes the place of the last";
    // Written into the profile without telling the window, which must therefore read the setting
    // again when it opens the next archive.
    WriteProfileInt({"Option", "ManyInstance"}, 2);  // as another window does
    window.openArchives({archive("three.zip")});
    EXPECT_EQ(window.document().tabs().size(), 2u);
    window.commands().action(Cmd::ResetBars)->trigger();
    EXPECT_FALSE(window.addressBar().isHidden());
    EXPECT_FALSE(isChecked(Cmd::LockBars));
    EXPECT_TRUE(window.close());
}

TEST_F(MainFrame, RecentArchivesStandInTheFileMenu) {
    const std::string path = archive("a & b.zip");
    window.openArchives({path});
    QMenu* file = window.menuBar()->actions().front()->menu();
    // Stands for opening the menu, which is when the recent archives are put into it.
    emit file->aboutToShow();
    QStringList shown;
    for (const QAction* item : file->actions()) {
        if (item->isVisible()) shown << item->text();
    }
    // The first & makes the 1 the item's key. One within the name has to be doubled, or Qt would
    // take it for a key mark: "a & b.zip" becomes "a && b.zip".
    EXPECT_TRUE(shown.contains("&1 " + ToQString(CMyRecent::shortPath(path)).replace("&", "&&")))
        << shown.join("|").toStdString();
    EXPECT_FALSE(window.commands().action(Cmd::OpenRecentArchive)->isVisible());

    std::error_code trouble;
    // A temporary path as for an archive taken out of another one. It opens like any other but
    // must not enter the recent list.
    const fs::path copy = GetUniqueTempPath("opened", "inner.zip", trouble);
    fs::copy(path, copy);
    window.openArchives({copy});
    EXPECT_EQ(document.current().path, copy);
    EXPECT_EQ(application.recentFiles().archives(), std::vector{path}) << "it goes with the archive it came from";

    // The cache where KDE's kioexec puts a file fetched from a remote place for a program to open.
    const fs::path fetched = UserFolder(UserPlace::Cache).parent_path() / "kioexec/krun/1_0/nas.zip";
    fs::create_directories(fetched.parent_path());
    fs::copy(path, fetched);
    window.openArchives({fetched});
    EXPECT_EQ(document.current().path, fetched);
    EXPECT_EQ(application.recentFiles().archives(), std::vector{path}) << "after the next login nobody uploads it";
}

TEST_F(MainFrame, TheFolderOfTheAddressBarIsTheUsers) {
    CMyDlgBar& bar = window.addressBar();
    bar.setFolder("/data/in");
    window.commands().action(Cmd::AddressUp)->trigger();
    EXPECT_EQ(bar.folder(), "/data");
    window.commands().action(Cmd::AddressUp)->trigger();
    // One step more than there are folders: from /data/in the first leads to /data, the second to
    // /, and the third has to stay there.
    window.commands().action(Cmd::AddressUp)->trigger();
    EXPECT_EQ(bar.folder(), "/");
    // With this setting the address bar takes on the folder of each archive that is opened.
    WriteProfileInt({"Folders", "EAddress"}, 1);
    window.openArchives({archive("beside.zip")});
    EXPECT_EQ(bar.folder(), folder);
    DeleteProfileValue({"Folders", "EAddress"});
}

// A tar, because it cannot be changed: top.txt, docs/a.txt, docs/b.txt and docs/sub/.
class FrameWithTar : public MainFrame {
protected:
    void SetUp() override {
        fs::create_directories(folder / "docs/sub");
        const std::string make =
            "cd '" + folder.string() + "' && touch top.txt docs/a.txt docs/b.txt && tar cf a.tar top.txt docs";
        // A fatal failure in SetUp keeps the test's body from running, so no test works on a tar
        // that was not made.
        ASSERT_EQ(std::system(make.c_str()), 0);
        window.show();
        // The second argument selects docs/a.txt, so the window starts in the folder docs and not
        // at the top. Several tests below build on that.
        window.openArchives({folder / "a.tar"}, {"docs/a.txt"});
    }
};

TEST_F(FrameWithTar, TheCountsFollowTheShownFolder) {
    const auto shows = [&](const char* counts) {
        const QList<QLabel*> labels = window.statusBar()->findChildren<QLabel*>();
        // Looks through all labels and compares the end of the text, so neither the label's place
        // nor what stands before the counts matters.
        return std::ranges::any_of(labels, [&](const QLabel* label) { return label->text().endsWith(counts); });
    };
    // docs holds the folder sub and two files. The total covers the whole archive: top.txt, docs,
    // a.txt, b.txt and sub make 5.
    EXPECT_TRUE(shows("Folder(s): 1  File(s): 2  Total: 5"));
    // None stands for the top level, which has docs and top.txt; the total stays the same.
    window.openFolder(ArcEntryMap::None);
    EXPECT_TRUE(shows("Folder(s): 1  File(s): 1  Total: 5"));
}

// The keyboard moves while the window changes, and every command looks at what is selected then.
TEST_F(FrameWithTar, ListAndTabChangeTogether) {
    const char* name = "a.tar";
    for (const bool hidesTree : {false, true}) {
        WriteProfileInt({"Settings", "AutoShowView"}, hidesTree);
        QApplication::setActiveWindow(&window);
        window.openArchives({folder / name}, {"docs/b.txt"});
        ASSERT_EQ(window.list().selectedCount(), 1);
        window.tree().setCurrentIndex(window.tree().model()->index(0, 0));
        window.tree().setFocus();
        // Types a new name for the archive itself and leaves the edit open when the next command
        // comes. `name` is assigned within the call, so the check below and the second round use
        // new.tar.
        if (!hidesTree) window.tree().editName(ArcEntryMap::None, name = "new.tar");
        window.commands().action(Cmd::NewWindow)->trigger();
        settle();
        EXPECT_TRUE(window.document().current().isFree());
        EXPECT_EQ(window.list().selectedCount(), 0);
        // After the tab was emptied, nothing is selected, so a command that works on the selection
        // has to be off.
        EXPECT_FALSE(window.commands().action(Cmd::DeleteEntries)->isEnabled());
        EXPECT_TRUE(fs::exists(folder / name)) << "the name was typed for what was shown then";
    }
    DeleteProfileValue({"Settings", "AutoShowView"});
}

TEST_F(FrameWithTar, NoTwoItemsOfAMenuShareTheirLetter) {
    ExpectOwnLetters(window);
    // createPopupMenu is virtual and public in QMainWindow, so the call reaches the window's own
    // menu. The caller owns the result, hence the unique_ptr.
    const std::unique_ptr<QMenu> ofBars(static_cast<QMainWindow&>(window).createPopupMenu());
    ExpectOwnLetters(ofBars->actions());
}

TEST_F(FrameWithTar, TheTreeZoomsTheListToo) {
    const int before = window.list().font().pointSize();
    QKeyEvent plus(QEvent::KeyPress, Qt::Key_Plus, Qt::ControlModifier);
    QCoreApplication::sendEvent(&window.tree(), &plus);
    EXPECT_EQ(window.list().font().pointSize(), before + 1);
    const QPointF place = window.tree().viewport()->rect().center();
    // An angle of -240 is two notches of a usual wheel, at 120 each, towards the user. Sent as one
    // event it takes back the one point that the key added. It goes to the viewport, where a Qt
    // view receives its wheel events.
    QWheelEvent wheel(place, window.tree().viewport()->mapToGlobal(place), {}, {0, -240}, Qt::NoButton,
                      Qt::ControlModifier, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(window.tree().viewport(), &wheel);
    EXPECT_EQ(window.list().font().pointSize(), before);
    EXPECT_EQ(window.tree().font().pointSize(), before);
}

TEST_F(FrameWithTar, KeysThatWouldChangeItSayWhyTheyCannot) {
    const std::pair<int, Qt::KeyboardModifiers> keys[] = {
        {Qt::Key_Delete, Qt::NoModifier}, {Qt::Key_F2, Qt::NoModifier}, {Qt::Key_X, Qt::ControlModifier}};
    for (const auto& [key, modifiers] : keys) {
        // A new user for each key, so that `said` starts empty and the one message belongs to this
        // key.
        ScriptedUser user;
        QKeyEvent press(QEvent::KeyPress, key, modifiers);
        QApplication::sendEvent(window.list().currentWidget(), &press);
        ASSERT_EQ(user.said.size(), 1u) << key;
        // The phrase says that it cannot be changed, so the key is answered with the reason and
        // not ignored.
        EXPECT_TRUE(user.said[0].contains("変更できません"));
    }
}

TEST_F(FrameWithTar, ARightClickInTheTreeVisitsAFolder) {
    const ArcEntryMap& entries = *window.document().current().entries;
    const std::string before = window.document().current().currentFolder;
    std::string during;
    // Has to be queued before the request for the menu: the menu runs its own event loop within
    // the emit below, and this fires there. Closing the menu lets the emit return.
    QTimer::singleShot(0, [&] {
        during = window.document().current().currentFolder;
        QApplication::activePopupWidget()->close();
    });
    // A row inside a closed branch has no rectangle, and the click would miss the folder.
    window.tree().expandAll();
    const QAbstractItemModel& folders = *window.tree().model();
    // From the inside out: the archive at the top, its first child docs, and the first child of
    // that, sub.
    const QModelIndex sub = folders.index(0, 0, folders.index(0, 0, folders.index(0, 0)));
    emit window.tree().customContextMenuRequested(window.tree().visualRect(sub).center());
    EXPECT_EQ(during, "docs/sub") << "which the commands mean";
    EXPECT_EQ(window.document().current().currentFolder, before);
    // The list must show the old folder again as well, not just the tab's record of it.
    EXPECT_EQ(window.list().rows().folder(), entries.find(before));
}

TEST_F(FrameWithTar, ExtractAllOnTheTreesEmptyAreaTakesEverything) {
    WriteProfileInt({"Option", "ExtractMsg"}, 1);
    // Together with the setting above, this lets the entries land directly in "out", where the
    // last line looks for top.txt.
    WriteProfileInt({"Option", "MKFolder"}, 0);
    window.addressBar().setFolder(folder / "out");
    QTimer::singleShot(0, [] {
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        // Leaves just this lambda when it fails, not the test around it.
        ASSERT_TRUE(menu);
        const QList<QAction*> items = menu->actions();
        // The actions are fetched before the menu closes, and the chosen one is triggered
        // afterwards, so extracting does not run beneath an open menu.
        menu->close();
        for (QAction* item : items) {
            // The text means "extract all"; comparing the beginning leaves room for the key letter
            // behind it.
            if (item->text().startsWith("全解凍")) item->trigger();
        }
    });
    // A point near the lower right corner, below the last row, so the click meets no folder.
    emit window.tree().customContextMenuRequested(window.tree().rect().bottomRight() - QPoint(30, 30));
    // top.txt lies outside docs, the folder shown since SetUp, so finding it proves that the whole
    // archive was taken and not just that folder.
    EXPECT_TRUE(fs::exists(folder / "out/top.txt"));
}
