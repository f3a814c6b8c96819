/*
 * Tests what the main window does with archives, requests from other instances and attempts to
 * close it that come at a bad moment. during() brings the window into a kind of use and calls the
 * test's act in the middle of it; ask() and handOver() send requests as another instance would.
 * Much of the effect is queued, so the tests let events pass with settle() or WaitFor() before
 * they look. The archives are empty zip files in one temporary folder, written anew whenever a
 * test names them.
 */
#include <fcntl.h>
#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QCheckBox>
#include <QCloseEvent>
#include <QDialog>
#include <QDragEnterEvent>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>
#include <QPointer>
#include <QTimer>
#include <QWindow>
#include <filesystem>
#include <fstream>
#include <future>

#include "app/core/application.h"
#include "app/core/scripted_user.h"
#include "app/document/running.h"
#include "app/frame/address_bar.h"
#include "app/frame/main_frame.h"
#include "app/search/search_window.h"
#include "app/views/entry_view.h"
#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/worker.h"

namespace fs = std::filesystem;

namespace {

// One folder for all tests, which is not removed at the end. archive() overwrites a file of the
// same name, so leftovers do no harm.
fs::path folder() {
    return fs::temp_directory_path() / "frame events";
}

// Archives without entries need no engine.
std::string archive(const char* name) {
    fs::create_directories(folder());
    // The four bytes of the signature and 18 zero bytes make the 22 bytes of a zip's end record,
    // which counts no entries.
    std::ofstream(folder() / name, std::ios::binary) << std::string("PK\5\6") + std::string(18, '\0');
    return folder() / name;
}

// A queued call may queue another, so one turn is not enough. It does not wait, though: what takes
// time needs WaitFor().
void settle() {
    for (int turn = 0; turn < 10; ++turn) QCoreApplication::processEvents();
}

// The command returns no window, so it is looked for among the top-level ones. Null when none has
// opened, which the callers check.
CLzhFind* searchIn(CMainFrame& window) {
    window.commands().action(Cmd::FindInArchives)->trigger();
    CLzhFind* search = nullptr;
    for (QWidget* other : QApplication::topLevelWidgets()) {
        if (auto* found = dynamic_cast<CLzhFind*>(other)) search = found;
    }
    return search;
}

QString ask(CMainFrame& window, QCborMap request) {
    // The answer is taken before events pass, so it tells what the window decided at once; the
    // consequences have followed when ask() returns.
    const QString answer = window.answerInstance(request)[QLatin1String("answer")].toString();
    settle();
    return answer;
}

// The file is written first, so each request names an archive that exists.
QString handOver(CMainFrame& window, const char* mode) {
    const QByteArray other = QByteArray::fromStdString(archive("other.zip"));
    return ask(window, {{"request", "open"}, {"archive", other}, {"mode", QLatin1String(mode)}});
}

// Does it while the window is in use.
void during(const std::string& use, CMainFrame& window, const std::function<void()>& act) {
    if (use == "operation") {
        // The operation lasts as long as this object, so act() has to be called within its scope.
        const RunningOperation running(window.document(), OperationKind::Extract);
        act();
    } else if (use == "dialog") {
        QDialog dialog(&window);
        // Set up before exec(), which returns only when the dialog has closed. The act thus runs
        // in the dialog's own event loop.
        QTimer::singleShot(0, &dialog, [&] {
            act();
            dialog.close();
        });
        dialog.exec();
    } else if (use == "menu") {
        QMenu menu(&window);
        menu.addAction("item");
        // Unlike exec(), popup() returns at once, so the act can simply follow while the menu is
        // open.
        menu.popup(QPoint());
        act();
        menu.close();
    } else if (use == "wait") {
        // The worker waits for the promise, and the promise is kept by a timer of this thread. So
        // it ends only because events get through while RunOnWorker() waits; otherwise both would
        // wait forever.
        std::promise<void> isDone;
        QTimer::singleShot(0, [&] {
            act();
            isDone.set_value();
        });
        RunOnWorker([&] { isDone.get_future().wait(); });
    } else if (use == "name") {
        window.list().editNewItem(false, "new.txt");
        act();
        // Escape gives up the new name, so no entry is made and the use is over.
        PressKey(window.list().findChild<QLineEdit*>("name"), Qt::Key_Escape);
    } else if (use == "folder") {
        // Without an active window the field would not really get the focus.
        QApplication::setActiveWindow(&window);
        auto* field = window.addressBar().findChild<QLineEdit*>();
        field->setFocus();
        // A typed letter, because the focus alone does not yet make the folder one that the user
        // is changing.
        QKeyEvent letter(QEvent::KeyPress, Qt::Key_X, Qt::NoModifier, "x");
        QCoreApplication::sendEvent(field, &letter);
        act();
        window.list().setFocus();
    } else if (use == "drag") {
        const QMimeData data;
        // Only enters and leaves. Nothing is dropped, so the drag itself changes nothing in the
        // archive.
        QDragEnterEvent enter(QPoint(1, 1), Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        QDragLeaveEvent leave;
        QWidget* list = qobject_cast<QAbstractItemView*>(window.list().currentWidget())->viewport();
        QCoreApplication::sendEvent(list, &enter);
        act();
        QCoreApplication::sendEvent(list, &leave);
    }
}

class FrameEvents : public testing::Test {
protected:
    FrameEvents() { window.show(); }

    // Declared before the window, which is built with it and has to be destroyed first.
    CKAVOROApp application;
    CMainFrame window{application};
};

}  // namespace

// Combines five arrivals with seven uses. The user's own step is left out for three of these,
// which makes 35 - 3 = 32 runs, each with an application and a window of its own.
TEST(WindowInUse, WhatArrivesWhileTheWindowIsInUseWaits) {
    struct Arrival {
        const char* name;
        std::function<void(CMainFrame&)> comes;
        size_t tabs;           // afterwards
        const char* shown;     // afterwards
        bool isUsers = false;  // what he is typing does not hold up his own next step
    };
    const Arrival arrivals[] = {
        {"an archive", [](CMainFrame& window) { EXPECT_EQ(handOver(window, "plain"), "waiting"); }, 2, "other.zip"},
        {"one for a tab behind", [](CMainFrame& window) { EXPECT_EQ(handOver(window, "tab"), "waiting"); }, 2,
         "first.zip"},
        {"one for this place", [](CMainFrame& window) { EXPECT_EQ(handOver(window, "here"), "waiting"); }, 1,
         "other.zip"},
        {"a hit of the search", [](CMainFrame& window) { window.openArchives({archive("other.zip")}); }, 2, "other.zip",
         true},
        {"the user, after the archive has changed",
         [](CMainFrame& window) {
             // A whole hour, so the change shows however coarse the file system's times are.
             fs::last_write_time(folder() / "first.zip",
                                 fs::last_write_time(folder() / "first.zip") + std::chrono::hours(1));
             QEvent event(QEvent::WindowActivate);
             QCoreApplication::sendEvent(&window, &event);
             // The window looks at its archive in a queued call, which has to come while the use
             // still lasts.
             settle();
         },
         1, "first.zip"},
    };
    for (const Arrival& arrival : arrivals) {
        for (const std::string use : {"dialog", "menu", "operation", "wait", "name", "folder", "drag"}) {
            if (arrival.isUsers && (use == "name" || use == "folder" || use == "drag")) continue;
            SCOPED_TRACE(std::string(arrival.name) + " during: " + use);
            CKAVOROApp application;
            CMainFrame window(application);
            window.show();
            window.openArchives({archive("first.zip")});
            // Lets the first archive be listed before the counting begins, so its own listing is
            // not taken for the arrival's.
            settle();
            const CKAVORODoc& document = window.document();
            // Holding the old map keeps its address taken. A new listing can therefore not pass
            // for it in the comparison below.
            const std::shared_ptr<ArcEntryMap> listing = document.current().entries;
            int listings = 0;
            QObject::connect(&document, &CKAVORODoc::listingChanged, [&] { ++listings; });
            during(use, window, [&] {
                arrival.comes(window);
                // Checked in the middle of the use: neither a further tab nor a new listing may
                // have come yet.
                EXPECT_EQ(document.tabs().size(), 1u);
                EXPECT_EQ(document.current().entries, listing) << "commands still hold its numbers";
            });
            // The use is over, and what had to wait must now come by itself, without another
            // request.
            EXPECT_TRUE(WaitFor([&] { return listings > 0; }));
            EXPECT_EQ(document.tabs().size(), arrival.tabs);
            EXPECT_EQ(document.current().title, arrival.shown);
        }
    }
}

TEST_F(FrameEvents, OnlyWorkThatAsksNothingKeepsArchivesAway) {
    const auto state = [&] { return window.answerInstance({{"request", "state"}})[QLatin1String("state")].toString(); };
    EXPECT_EQ(state(), "idle");
    // The operation alone counts as working. A dialog on top of it makes the window busy, as it
    // waits for the user.
    during("operation", window, [&] {
        EXPECT_EQ(state(), "working");
        during("dialog", window, [&] { EXPECT_EQ(state(), "busy"); });
    });
}

TEST_F(FrameEvents, OthersCloseTheWindowOnlyWhenTheUserIsInNoDialogOrMenu) {
    for (const char* use : {"dialog", "menu"}) {
        during(use, window, [&] { EXPECT_EQ(ask(window, {{"request", "close"}}), "refused") << use; });
        // Gives a close that was queued in spite of the refusal the time to happen, before the
        // window is looked at.
        settle();
        EXPECT_TRUE(window.isVisible()) << use;
    }
    // The same request with nothing in use, to show that the refusals came from the dialog and the
    // menu.
    EXPECT_EQ(ask(window, {{"request", "close"}}), "done");
    EXPECT_FALSE(window.isVisible());
}

TEST_F(FrameEvents, AnArchiveThatArrivesLeavesTheKeyboardToAnOpenQuestion) {
    QDialog question(&window);
    // Posted before exec(), so both archives arrive while the question is open.
    QTimer::singleShot(0, &question, [&] {
        handOver(window, "tab");
        handOver(window, "plain");
        EXPECT_EQ(QGuiApplication::focusWindow(), question.windowHandle());
        question.close();
    });
    question.exec();
    // The archives waited for the question to close and are taken in here, before the window is
    // destroyed.
    settle();
}

TEST_F(FrameEvents, TheProgramEndsWithItsWindowAlsoWhenAnArchiveArrivesThen) {
    const QByteArray other = QByteArray::fromStdString(archive("other.zip"));
    QTimer::singleShot(0, &window, [&] {
        // Not through ask(): its settle() would take the archive in at once, and here it must
        // still be on its way when the window closes.
        EXPECT_EQ(window.answerInstance({{"request", "open"}, {"archive", other}})[QLatin1String("answer")], "opened");
        window.close();
        EXPECT_EQ(window.answerInstance({{"request", "open"}, {"archive", other}})[QLatin1String("answer")], "failed")
            << "its own program shows it";
    });
    // A way out if the program does not end by itself. The test then fails with 1 instead of
    // hanging.
    QTimer::singleShot(std::chrono::seconds(60), &window, [] { QCoreApplication::exit(1); });
    EXPECT_EQ(QApplication::exec(), 0) << "nobody could close it any more";
}

TEST_F(FrameEvents, AnArchiveThatWasOpenedElsewhereMeanwhileIsNotOpenedAgain) {
    const QByteArray other = QByteArray::fromStdString(archive("other.zip"));
    // The time given in until is over when the request is read, so the window must decline it.
    EXPECT_EQ(ask(window, {{"request", "open"}, {"archive", other}, {"until", 1}}), "failed") << "it was frozen";
    // The one tab is the window's own from the start; the declined archive has added none.
    EXPECT_EQ(window.document().tabs().size(), 1u);
}

TEST_F(FrameEvents, AWindowThatClosesOpensNoMoreArchives) {
    // The first listing already asks the window to close, while two archives are still to be
    // opened.
    QObject::connect(&window.document(), &CKAVORODoc::listingChanged, [&] { window.close(); });
    window.openArchives({archive("first.zip"), archive("second.zip"), archive("third.zip")});
    // Only the first was opened. The close was refused at that moment but has ended the rest.
    EXPECT_EQ(window.document().tabs().size(), 1u);
    settle();
    EXPECT_TRUE(window.isVisible()) << "something was running, and has only been stopped";
    // With nothing running any more, the same call succeeds.
    EXPECT_TRUE(window.close());
}

// Whoever opens one then would lose it with the window, without a word.
TEST_F(FrameEvents, AWindowThatAsksBeforeItClosesTakesNoMoreArchives) {
    TabData& unsaved = window.document().current();
    ASSERT_TRUE(window.document().startNewArchive(unsaved, ArchiveTypeCode::Zip));
    // Puts a file where the new archive is to be, so that closing has something to lose and asks.
    fs::copy_file(archive("new.zip"), unsaved.path);
    // Has to be set up before close(), which returns only after the question has been answered.
    WhenDialogOpens([&](QWidget* question) {
        EXPECT_EQ(handOver(window, "plain"), "failed");
        // Closing the question without an answer keeps the window open.
        question->close();
    });
    window.close();
    EXPECT_TRUE(window.isVisible());
    EXPECT_EQ(handOver(window, "plain"), "opened") << "the user has kept it";
}

// An impatient user clicks twice, and the installer asks every second.
TEST_F(FrameEvents, ASecondCloseDoesNotEndTheFirst) {
    TabData& unsaved = window.document().current();
    ASSERT_TRUE(window.document().startNewArchive(unsaved, ArchiveTypeCode::Zip));
    fs::copy_file(archive("new.zip"), unsaved.path);
    // Sent to the QWindow and not to the widget, as the desktop does. The filter against a second
    // close sits there and would not see a call of close().
    const auto clickTitleBar = [&] {
        QCloseEvent event;
        QCoreApplication::sendEvent(window.windowHandle(), &event);
    };
    // The second close comes once from the title bar and once from another instance, each while
    // the first one asks.
    for (const bool isByOthers : {false, true}) {
        WhenDialogOpens([&](QWidget* question) {
            if (isByOthers) {
                EXPECT_EQ(ask(window, {{"request", "close"}}), "refused");
            } else {
                clickTitleBar();
            }
            // Looked at while the question is still open, since a second close that got through
            // would have hidden the window by now.
            EXPECT_TRUE(window.isVisible());
            question->close();
        });
        clickTitleBar();
        EXPECT_TRUE(window.isVisible());
    }
    // Without its file the new archive has nothing to save, so the last close goes through
    // unasked.
    fs::remove(unsaved.path);
    clickTitleBar();
    EXPECT_FALSE(window.isVisible());
}

TEST_F(FrameEvents, AnArchiveFromInsideAnotherOutlivesThatOnesWindow) {
    std::error_code trouble;
    // Stands for the work folder of another window, from which the inner archive was opened.
    const fs::path parents = CreateTempWorkFolder("opened", trouble);
    const fs::path inner = parents / "item/inner.zip";
    fs::create_directory(parents / "item");
    fs::copy_file(archive("inner.zip"), inner);
    window.openArchives({inner});
    const TabData& tab = window.document().current();
    ASSERT_EQ(tab.path, inner);

    // Tells the window that everything under this folder is about to go, so it has to take a copy
    // of its own.
    const QCborMap request = {{"request", "detach"}, {"folder", QByteArray::fromStdString(parents)}};
    // While an operation runs the archive must stay where it is.
    during("operation", window, [&] { EXPECT_EQ(ask(window, request), "refused"); });
    EXPECT_EQ(ask(window, request), "done");
    // The original is gone now. As tab is a reference, its path below is the new one, and a file
    // can be there only if it was copied out in time.
    fs::remove_all(parents);
    EXPECT_TRUE(IsThere(tab.path));
    EXPECT_TRUE(tab.isNew) << "it is offered for saving";
}

TEST_F(FrameEvents, AnUpdateOpensAgainWhatIsStillThere) {
    std::error_code trouble;
    // A work copy goes with its window, so only first.zip may appear in the list.
    const fs::path inner = GetUniqueTempPath("opened", "inner.zip", trouble);
    fs::copy_file(archive("inner.zip"), inner);
    window.openArchives({archive("first.zip"), inner});
    const fs::path runtime = UserFolder(UserPlace::Runtime);
    // The window writes its list only while an installer runs, which it knows by the lock on this
    // file. The test holds that lock in the installer's place.
    const Descriptor installer(open((runtime / "install.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    // The zeros matter: start 0 and length 0 lock the whole file, and this kind of lock demands a
    // process number of 0.
    struct flock whole {};
    whole.l_type = F_WRLCK;
    // Such a lock belongs to the open file and not to the process, so it also shows to a check
    // made within this same program.
    ASSERT_EQ(fcntl(installer.get(), F_OFD_SETLK, &whole), 0);
    EXPECT_TRUE(window.close());
    std::string noted;
    // Each name ends with a zero byte and none with a line break, so one getline() reads the
    // entire list.
    std::getline(std::ifstream(runtime / "reopen"), noted);
    EXPECT_EQ(noted, (folder() / "first.zip").string() + '\0');
    // The window appends to this file, so a list left behind would spoil the next run.
    fs::remove(runtime / "reopen");
}

TEST(WindowInUse, TheSearchInTheOpenArchiveGoesOnInTheNextOne) {
    CKAVOROApp application;
    CMainFrame window(application);
    window.show();
    window.openArchives({archive("searched.zip")});
    settle();
    const CLzhFind* search = searchIn(window);
    ASSERT_TRUE(search);
    constexpr int inArchive = 1649;
    const auto* box = Control<QCheckBox>(search, inArchive);
    // The search was begun from an open archive and therefore starts with this box checked;
    // opening another archive must not clear it.
    EXPECT_TRUE(box->isChecked());
    window.openArchives({archive("other.zip")});
    settle();
    EXPECT_TRUE(box->isChecked());
}

TEST(WindowInUse, ASearchEndsWhileItsWindowIsWhole) {
    CKAVOROApp application;
    // Held by pointer, so the test can destroy the window in the middle of the search.
    auto window = std::make_unique<CMainFrame>(application);
    window->show();
    window->openArchives({archive("searched.zip")});
    settle();
    CLzhFind* search = searchIn(*window);
    ASSERT_TRUE(search);
    search->SearchArchives();
    // Without a running search the window would have nothing to wait for, and the test would prove
    // nothing.
    ASSERT_TRUE(search->isSearching());
    // The end of the search is waited for, and what happens meanwhile reaches the window.
    const QPointer<CommandTable> commands(&window->commands());
    // Stays false in two cases: when the queued call never gets its turn, and when it comes after
    // the command table has been destroyed and the pointer has become null.
    bool wasWhole = false;
    QMetaObject::invokeMethod(
        window.get(), [&] { wasWhole = commands != nullptr; }, Qt::QueuedConnection);
    // The destructor has to let the call above through while the window's parts still exist.
    window.reset();
    EXPECT_TRUE(wasWhole);
}
