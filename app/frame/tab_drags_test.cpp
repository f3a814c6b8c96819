// Tabs that become windows of their own: these are real programs.

#include "app/frame/tab_drags.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QCborArray>
#include <QDrag>
#include <QDropEvent>
#include <QLocalServer>
#include <QLocalSocket>
#include <QMimeData>
#include <QMouseEvent>
#include <QThread>
#include <QTimer>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <future>
#include <set>

#include "app/core/application.h"
#include "app/core/file_urls.h"
#include "app/core/look_up.h"
#include "app/core/scripted_user.h"
#include "app/frame/main_frame.h"
#include "app/frame/tab_bar.h"
#include "app/operations/drag_entries.h"
#include "app/operations/transfer_data.h"
#include "common/base/places.h"
#include "common/files/work_folders.h"
#include "common/instances/instances.h"
#include "common/look/text.h"

namespace fs = std::filesystem;

namespace {

// Runs a real main window with four archives in its tabs and checks how tabs leave it, arrive in
// it or stay. The tests call the drag object directly, send the requests that another process
// would send, or deliver mouse and drop events to the bar. New windows are separate processes that
// start in their own time, so results are polled with WaitFor and read back by asking those
// processes what they show. Windows left over are closed after each test, because the next one
// counts every other window it finds.
class TabDragging : public testing::Test {
protected:
    void SetUp() override {
        qputenv("DISPLAY", "offscreen");  // else the new windows would not even try
        window.show();
        std::vector<std::string> archives;
        for (const char* name : {"a.zip", "b.zip", "c.zip", "d.zip"}) {
            // The signature and 18 zero bytes make 22, the end record of a zip without entries,
            // which is the smallest valid archive. The stream is a temporary, so each file is
            // closed before the window opens it.
            archives.push_back(fs::temp_directory_path() / name);
            std::ofstream(archives.back(), std::ios::binary) << std::string("PK\5\6") + std::string(18, '\0');
        }
        window.openArchives(archives);
        // The tests index the tabs from 0 to 3 in the order a, b, c, d; a fatal failure here keeps
        // their bodies from running.
        ASSERT_EQ(window.document().tabs().size(), 4u);
    }
    void TearDown() override {
        // The list is taken before the requests go out, so a round that still had to ask returns
        // false. Only a later round that finds nobody ends the wait, and a window that missed one
        // request is asked again.
        const auto areGone = [] {
            const std::vector<Instance> others = OtherInstances();
            for (const Instance& other : others) AskInstance(other, {{"request", "close"}}, 500);
            return others.empty();
        };
        EXPECT_TRUE(WaitFor(areGone));
    }

    // What each of the other windows shows.
    static std::multiset<std::string> shownElsewhere() {
        // One string for each window, its file names in tab order with a space after each, such as
        // "b.zip a.zip ". The windows come in no fixed order and two may show the same, hence a
        // multiset.
        std::multiset<std::string> shown;
        for (const Instance& other : OtherInstances()) {
            const auto state = AskInstance(other, {{"request", "state"}}, 1000);
            // A window that does not answer counts as an empty string, so a comparison fails and
            // the caller's wait goes on.
            const QCborArray archives = state ? state->value(QLatin1String("archives")).toArray() : QCborArray();
            std::string all;
            for (const auto& path : archives)
                all += fs::path(path.toByteArray().toStdString()).filename().string() + " ";
            shown.insert(all);
        }
        return shown;
    }
    void mouse(QEvent::Type type, const QPoint& place, Qt::MouseButtons held) {
        // A move is caused by no button; those held down travel separately in the event.
        const Qt::MouseButton button = type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton;
        QMouseEvent event(type, place, bar.mapToGlobal(place), button, held, {});
        QCoreApplication::sendEvent(&bar, &event);
    }
    // The place counts the tabs of this moment: once a tab has left, those behind it move up by
    // one.
    TabData& tab(size_t place) { return *window.document().tabs()[place]; }

    // The order of these members matters: the window is built from the application, and the two
    // references are taken from the window. Destruction runs the other way round.
    CKAVOROApp application;
    CMainFrame window{application};
    TabDrags& drags = *window.findChild<TabDrags*>();
    CMyTabCtrl& bar = window.tabBar();
};

}  // namespace

TEST_F(TabDragging, EachTornOffTabGetsOneWindow) {
    for (const size_t place : {0, 0, 1, 2}) drags.tearOff(tab(place), {});  // the first twice, before it has gone
    ScriptedUser user;
    // Four tabs are still listed, but three are promised to new windows. Giving away the fourth
    // would leave this window empty, so it is refused with a message.
    drags.tearOff(tab(3), {});
    EXPECT_EQ(user.said, std::vector{Tr(Str::NeedsTwoTabs)});
    EXPECT_TRUE(WaitFor([&] { return window.document().tabs().size() == 1; }));
    EXPECT_EQ(window.document().current().title, "d.zip");
    const std::multiset<std::string> each = {"a.zip ", "b.zip ", "c.zip "};
    EXPECT_TRUE(WaitFor([&] { return shownElsewhere() == each; }));
}

TEST_F(TabDragging, AWindowThatClosesHandsItsTabOverFirst) {
    drags.tearOff(tab(1), {});
    // The first attempt to close is refused while b.zip waits for its new window; the window then
    // goes by itself after the handover.
    EXPECT_FALSE(window.close());
    EXPECT_TRUE(WaitFor([&] { return !window.isVisible(); }));
    EXPECT_TRUE(WaitFor([&] { return shownElsewhere() == std::multiset<std::string>{"b.zip "}; }));
}

TEST_F(TabDragging, ATabThatIsDroppedOnAnotherWindowGoesThere) {
    drags.tearOff(tab(0), {});
    // The requests below take the front of the list of other windows, which must not be empty by
    // then.
    ASSERT_TRUE(WaitFor([&] { return shownElsewhere() == std::multiset<std::string>{"a.zip "}; }));
    const auto give = [&](const std::string& archive) {
        const QCborMap request = {{"request", "give"},
                                  {"archive", QByteArray::fromStdString(archive)},
                                  {"process", qint64{OtherInstances().front().process}}};
        return window.answerInstance(request)[QLatin1String("answer")].toString();
    };
    // The new window may show a.zip before the tab here has closed. Only after that does place 0
    // mean b.zip.
    ASSERT_TRUE(WaitFor([&] { return window.document().tabs().size() == 3; }));
    EXPECT_EQ(give(tab(0).path), "done");
    EXPECT_TRUE(WaitFor([&] { return shownElsewhere() == std::multiset<std::string>{"b.zip a.zip "}; }));
    EXPECT_TRUE(WaitFor([&] { return window.document().tabs().size() == 2; }));
    EXPECT_EQ(give("/closed/meanwhile.zip"), "refused");
    // c.zip and d.zip are left; this gives away d.zip, and the window stays for c.zip.
    EXPECT_EQ(give(tab(1).path), "done");
    EXPECT_TRUE(WaitFor([&] { return window.document().tabs().size() == 1; }));
    EXPECT_TRUE(window.isVisible());
    // Unlike tearing off, giving the last tab to an existing window is allowed.
    EXPECT_EQ(give(tab(0).path), "done");
    EXPECT_TRUE(WaitFor([&] { return !window.isVisible(); })) << "a window without a tab is of no use";
}

TEST_F(TabDragging, ATabOfAnotherWindowMayBeDroppedBesideTheTabs) {
    window.resize(1600, 600);
    // The bar gets its new layout before the tabs are measured.
    QCoreApplication::processEvents();
    const std::string other = fs::temp_directory_path() / "other.zip";
    fs::copy_file(tab(0).path, other);
    // A whole width right of the last tab's centre is half a width past its edge: for a tab from
    // 300 to 400 that is 450.
    const QPoint beside = bar.tabRect(3).center() + QPoint(bar.tabRect(3).width(), 0);
    ASSERT_EQ(bar.tabAt(beside), -1);
    QMimeData data;
    data.setUrls({FileUrl(other)});
    const auto drop = [&] {
        QDragEnterEvent enter(beside, Qt::CopyAction, &data, Qt::LeftButton, {});  // else Qt keeps the drop
        QCoreApplication::sendEvent(&bar, &enter);
        QDropEvent event(beside, Qt::CopyAction, &data, Qt::LeftButton, {});
        QCoreApplication::sendEvent(&bar, &event);
        return event.isAccepted();
    };
    EXPECT_FALSE(drop()) << "a file belongs into a tab";
    // The owner's number stands directly before the absolute path. This entry alone turns the
    // refused file into a tab that may be dropped here.
    data.setData(tabFormat, "7" + QByteArray::fromStdString(other));  // its window has closed meanwhile
    EXPECT_TRUE(drop());
    EXPECT_TRUE(WaitFor([&] { return window.document().current().path == other; }));
    EXPECT_EQ(window.document().tabs().size(), 5u);
}

TEST_F(TabDragging, ATabGoesToAWindowThatFirstReadsTheClipboardOfThisOne) {
    constexpr int64_t process = 1;
    std::promise<void> listens;
    std::atomic<bool> ends = false;
    // The other window is played by a thread, because the real one needs the main thread to run
    // its events meanwhile.
    const std::unique_ptr<QThread> reader(QThread::create([&] {
        QLocalServer server;
        server.listen(ToQString(UserFolder(UserPlace::Runtime) / std::to_string(process)));
        // Only now can a caller connect, so the main thread waits for this before it gives the
        // tab.
        listens.set_value();
        while (!ends) {
            if (!server.waitForNewConnection(100)) continue;
            const std::unique_ptr<QLocalSocket> caller(server.nextPendingConnection());
            if (!caller->waitForReadyRead(100)) continue;  // which only looks whether somebody is there
            // Blocks until the main thread runs its event loop. A handover that held up that
            // thread while waiting for the answer would leave both sides stuck.
            QMetaObject::invokeMethod(
                &window, [] {}, Qt::BlockingQueuedConnection);
            // The answer goes out behind a length of four bytes, highest first. This map takes 15
            // bytes, so the header is 0, 0, 0, 15; one byte suffices only for such short answers.
            const QByteArray answer = QCborMap{{"answer", "opened"}}.toCborValue().toCbor();
            caller->write(QByteArray(3, 0) + static_cast<char>(answer.size()) + answer);
            caller->waitForBytesWritten();
        }
    }));
    reader->start();
    listens.get_future().wait();
    EXPECT_TRUE(drags.give(tab(0).path, process));
    EXPECT_TRUE(WaitFor([&] { return window.document().tabs().size() == 3; }));
    ends = true;
    // Events keep running during this wait, which lets a blocked call of the reader finish. A
    // QThread must not be destroyed while it runs.
    EXPECT_TRUE(WaitFor([&] { return reader->isFinished(); }));
}

TEST_F(TabDragging, AnArchiveThatWaitsForAWindowThatClosesOpensInAnother) {
    // Lasts until the end of the test, so the request is put off rather than carried out.
    const AtWork typing(AtWork::User);
    const std::string waiting = fs::temp_directory_path() / "waiting.zip";
    fs::copy_file(window.document().current().path, waiting);
    const QCborMap request = {{"request", "open"}, {"archive", QByteArray::fromStdString(waiting)}};
    EXPECT_EQ(window.answerInstance(request)[QLatin1String("answer")], "waiting");
    QCoreApplication::processEvents();
    EXPECT_TRUE(window.close());
    EXPECT_TRUE(WaitFor([&] { return shownElsewhere() == std::multiset<std::string>{"waiting.zip "}; }));
}

TEST_F(TabDragging, ACrossThatIsHeldMovesNoTab) {
    const QPoint cross = bar.tabRect(0).topRight() + QPoint(-14, bar.tabRect(0).height() / 2);
    bool isOver = false, isDragged = false;
    // A drag would run its own event loop inside the mouse calls and fire this timer before isOver
    // is set. Without a drag no loop runs until then, and isDragged stays false.
    QTimer::singleShot(0, [&] {  // in the loop of a drag, if there is one
        isDragged = !isOver;
        QDrag::cancel();
    });
    mouse(QEvent::MouseMove, cross, Qt::NoButton);
    mouse(QEvent::MouseButtonPress, cross, Qt::LeftButton);
    EXPECT_FALSE(bar.heldTab());
    mouse(QEvent::MouseMove, cross + QPoint(0, 300), Qt::LeftButton);
    mouse(QEvent::MouseButtonRelease, cross + QPoint(0, 300), Qt::NoButton);
    isOver = true;
    EXPECT_TRUE(WaitFor([&] { return !isDragged; }));
    EXPECT_EQ(window.document().tabs().size(), 4u);
}

TEST_F(TabDragging, AnArchiveWhoseDiskSleepsIsOfferedForAnotherDrag) {
    std::promise<void> disk;
    const std::shared_future<void> isAwake = disk.get_future();
    // Occupies each thread of the pool, so the look-up for the archive has to queue behind them.
    for (int thread = 0; thread < LookUpThreads().maxThreadCount(); ++thread)
        LookUpThreads().start([isAwake] { isAwake.wait(); });
    // With no patience left the call gives up at once and returns no addresses; the usual limit is
    // back before the second try.
    const auto patience = std::exchange(longestLookUp, {});
    EXPECT_TRUE(UrlsOfArchive(window.document(), tab(0)).isEmpty());
    longestLookUp = patience;
    // Must exist before the threads are released, to catch the message that the finished look-up
    // brings.
    ScriptedUser user;
    disk.set_value();
    EXPECT_TRUE(WaitFor([&] { return !user.said.empty(); }));
    EXPECT_EQ(UrlsOfArchive(window.document(), tab(0)).size(), 1);
}

TEST_F(TabDragging, AProgramThatMovesAnInnerArchiveAwayGetsACopy) {
    std::error_code trouble;
    const fs::path inner = CreateTempWorkFolder("opened", trouble) / "inner.zip";
    fs::copy_file(tab(0).path, inner);
    QMimeData data;
    data.setUrls({FileUrl(inner)});
    data.setData(tabFormat, "7" + QByteArray::fromStdString(inner));
    // Gives a function that makes the copy when it is run, or an empty one where no copy is
    // needed, as for the archive at the end.
    const std::function<bool()> prepare = GiveCopies(&data, inner);
    ASSERT_TRUE(prepare && prepare());
    const fs::path taken = LocalPath(data.urls().front());
    EXPECT_EQ(taken.filename(), inner.filename());
    EXPECT_TRUE(fs::remove(taken));
    EXPECT_TRUE(fs::exists(inner));
    // The tab's own entry still names the inner archive, although the addresses now lead to the
    // copy.
    const Transfer ours = ReadTransfer(data);  // in another window, which takes over the tab
    EXPECT_EQ(ours.files, std::vector<std::string>{inner});
    EXPECT_EQ(ours.tabOwner, 7);
    EXPECT_FALSE(GiveCopies(&data, tab(0).path)) << "the user knows where that one is";
}

TEST_F(TabDragging, ATabTakesAllVolumesOfItsArchiveToAnotherProgram) {
    const fs::path folder = fs::temp_directory_path() / "volumes";
    fs::create_directory(folder);
    // Random bytes do not shrink: 150000 of them fill two volumes of 65536 and leave about 19000
    // for the third, which is set.zip itself.
    const std::string make = "head -c 150000 /dev/urandom >file && zip -qs 64k set.zip file && rm file";
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && " + make).c_str()), 0);
    window.openArchives({folder / "set.zip"});
    const QPoint place = bar.tabRect(bar.currentIndex()).center();
    mouse(QEvent::MouseButtonPress, place, Qt::LeftButton);
    // Has to be set before the move, since that call starts the drag and returns only when it is
    // over.
    QTimer::singleShot(0, [] { QDrag::cancel(); });  // or it would wait for the mouse
    mouse(QEvent::MouseMove, place + QPoint(0, 300), Qt::LeftButton);
    const auto* drag = window.findChild<QDrag*>();
    ASSERT_TRUE(drag);
    EXPECT_EQ(drag->mimeData()->urls().size(), 3);
    const Transfer transfer = ReadTransfer(*drag->mimeData());
    EXPECT_EQ(transfer.files.front(), folder / "set.zip") << "our other windows open this one";
    EXPECT_EQ(transfer.files.size(), 3u) << "and put all of them on a site";
    EXPECT_EQ(transfer.tabOwner, getpid());
}
