/*
 * Drives a real main window through the commands that change archives and checks what the user
 * would meet: the listing, the selection, the keyboard focus and the questions asked. The fixture
 * makes a small a.zip afresh for each test and opens its folder docs. Tests trigger actions with
 * run(), type through type() or typeKeys(), and give the window time with settle() or WaitFor(). A
 * ScriptedUser answers the message boxes in order and keeps their texts in `said`. To reach a
 * moment in the middle of an operation, tests hang their next step on a signal of the document or
 * on a timer of 0 ms.
 */
#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QClipboard>
#include <QDrag>
#include <QGuiApplication>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>
#include <QMouseEvent>
#include <QThreadPool>
#include <QTimer>
#include <QUrl>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>

#include "app/core/application.h"
#include "app/core/scripted_user.h"
#include "app/document/running.h"
#include "app/frame/address_bar.h"
#include "app/frame/extract_commands.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/tab_bar.h"
#include "app/operations/open_entry.h"
#include "app/operations/store_files.h"
#include "app/operations/take_transfer.h"
#include "app/operations/transfer_data.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/right_drag.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/whole_file.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

namespace {

// The application is declared before the window, which needs it when it is built and until it is
// gone.
class ChangeCommands : public testing::Test {
protected:
    void SetUp() override {
        // Cleared at the start and not at the end, so that the files of a test stay for a look and
        // do not disturb the next one.
        fs::remove_all(folder);
        fs::create_directories(folder / "in/docs");
        // Each file contains its own name. The contents therefore differ, and their checksums let
        // later tests recognise an entry whatever it is called by then.
        for (const char* name : {"a.txt", "b.txt", "c.txt"}) std::ofstream(folder / "in/docs" / name) << name;
        ArcOperation operation;
        const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
        ASSERT_TRUE(StoreFiles(archive, {folder / "in/docs"}, {}, operation).done());
        window.openArchives({archive.path});
        window.show();
        window.openFolder(entries().find("docs"));
    }

    // Asked anew for each use, as the current tab may be another one by then. An index found
    // before a change may belong to another entry in the listing after it, so entries are looked
    // up by path again.
    const ArcEntryMap& entries() { return *window.document().current().entries; }
    void run(Cmd command) {
        // trigger() does nothing on a disabled action, so the commands must first be fitted to the
        // present selection.
        window.commands().update();
        window.commands().action(command)->trigger();
        settle();
    }
    static void settle() {
        // Several turns, as handling one event may post the next. Work that takes longer is
        // awaited with WaitFor().
        for (int turn = 0; turn < 10; ++turn) QCoreApplication::processEvents();
    }
    // Into the field that stands over a name.
    void type(QWidget& pane, const QString& text, int key) {
        auto* field = pane.findChild<QLineEdit*>("name");
        // This leaves the helper and not the test, which goes on without having typed.
        ASSERT_TRUE(field);
        field->setText(text);
        PressKey(field, key);
        settle();
    }
    // Wherever the keyboard is by then, and all at once.
    void typeKeys(std::initializer_list<std::pair<int, const char*>> typed) {
        for (const auto& [key, text] : typed) {
            // One number may hold a key and its modifiers, as Ctrl+C does; the event wants them
            // apart.
            const auto keys = QKeyCombination::fromCombined(key);
            QKeyEvent press(QEvent::KeyPress, keys.key(), keys.keyboardModifiers(), text);
            QApplication::sendEvent(window.focusWidget(), &press);
        }
    }
    // As an editor that has docs/b.txt open.
    void edit(const char* text) {
        const std::vector<uint32_t> entry = {entries().find("docs/b.txt")};
        // The stream is a temporary that closes at the end of the statement, so the text is on the
        // disk when edit() returns.
        std::ofstream(TakeOutForOpening(window.document(), &window, entry, OpenFor::Showing).at(0)) << text;
    }
    std::string selected() {
        std::string names;
        // A bar follows each path: one entry gives "docs/a.txt|", and no selection gives an empty
        // text.
        for (const uint32_t entry : window.list().selectedEntries()) names += entries().path(entry) + "|";
        return names;
    }

    const fs::path folder = fs::temp_directory_path() / "change commands";
    CKAVOROApp application;
    CMainFrame window{application};
};

}  // namespace

TEST_F(ChangeCommands, NamesAreTypedInTheirPlace) {
    // The one answer is for a.txt, which is refused because that name exists. The field is open
    // again after it, so z.txt is typed without another run of the command.
    ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
    window.list().selectEntry(entries().find("docs/b.txt"));
    run(Cmd::RenameEntry);
    EXPECT_EQ(window.list().findChild<QLineEdit*>("name")->selectedText(), "b") << "the extension mostly stays";
    type(window.list(), "x.txt", Qt::Key_Escape);
    EXPECT_NE(entries().find("docs/b.txt"), ArcEntryMap::None);
    run(Cmd::RenameEntry);
    type(window.list(), "a.txt", Qt::Key_Return);
    EXPECT_EQ(user.said, std::vector{Tr(Str::CannotRenameNameExists)});
    type(window.list(), "z.txt", Qt::Key_Return);  // asked again at once
    EXPECT_EQ(selected(), "docs/z.txt|");
    run(Cmd::RenameEntry);
    // Tab stores a name as Enter does, but must not carry the keyboard out of the list.
    type(window.list(), "y.txt", Qt::Key_Tab);
    EXPECT_EQ(selected(), "docs/y.txt|");
    EXPECT_TRUE(window.list().isAncestorOf(window.focusWidget())) << "the folder for extraction is the next field";

    run(Cmd::NewFolder);
    type(window.list(), "new", Qt::Key_Escape);
    EXPECT_EQ(entries().find("docs/new"), ArcEntryMap::None);
    run(Cmd::NewFolder);
    type(window.list(), "new", Qt::Key_Return);
    EXPECT_EQ(selected(), "docs/new|");

    // Without the list focus the command means the tree: first the shown folder docs, which
    // becomes papers, and later, at the top of the archive, the file a.zip itself.
    window.document().setListFocus(false);
    run(Cmd::RenameEntry);
    type(window.tree(), "papers", Qt::Key_Return);
    EXPECT_EQ(window.document().current().currentFolder, "papers");
    window.openFolder(ArcEntryMap::None);
    window.document().setListFocus(false);
    run(Cmd::RenameEntry);
    type(window.tree(), "b.zip", Qt::Key_Return);
    EXPECT_TRUE(IsThere(folder / "b.zip"));
    EXPECT_EQ(window.document().current().title, "b.zip");
    // The recent files may still be on their way to the disk in a thread of the pool.
    QThreadPool::globalInstance()->waitForDone();
    std::ifstream recent(UserFolder(UserPlace::Data).parent_path() / "recently-used.xbel");
    // The search begins after the blank in "change commands", which a URL in that file would write
    // in another way.
    EXPECT_NE(std::string(std::istreambuf_iterator<char>(recent), {}).find("commands/b.zip"), std::string::npos);
}

TEST_F(ChangeCommands, ATypedNameCountsAlsoWhenTheNextStepLeavesTheKeyboardThere) {
    CKAVORODoc& document = window.document();
    TabData& tab = document.current();
    // A press on the tab and a move 300 pixels down tear it off. The timer is set first, as the
    // drag runs an event loop of its own and would wait there for a real mouse.
    const auto dragTab = [&] {
        QTimer::singleShot(0, &QDrag::cancel);
        const QPoint place = window.tabBar().tabRect(0).center();
        for (const auto& [type, way] : {std::pair(QEvent::MouseButtonPress, 0), {QEvent::MouseMove, 300}}) {
            const QPoint at = place + QPoint(0, way);
            QMouseEvent event(type, at, window.tabBar().mapToGlobal(at), Qt::LeftButton, Qt::LeftButton, {});
            QCoreApplication::sendEvent(&window.tabBar(), &event);
        }
    };
    // Each step is taken while the field still holds a name that no key has ended. The steps build
    // on each other: the entry is docs/b.txt at first, then "docs/another tab", then "docs/a new
    // tab", and so on.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"another tab", [&] { window.tabBar().step(1); }},
        {"a new tab", [&] { run(Cmd::AddTab); }},
        {"refresh", [&] { run(Cmd::Refresh); }},
        {"an archive of the search", [&] { window.openArchives({folder / "other.zip"}); }},
        {"its tab is torn off", dragTab},
    };
    fs::copy_file(folder / "a.zip", folder / "other.zip");
    // A second tab, so that step(1) has somewhere to go.
    document.addTab();
    std::string name = "docs/b.txt";
    // Unlike the fixture's type() this presses no key at the end. It returns to the first tab
    // before it begins, as the step before may have left another one in front.
    const auto type = [&](const char* typed) {
        document.selectTab(tab);
        window.list().selectEntry(entries().find(name));
        run(Cmd::RenameEntry);
        window.list().findChild<QLineEdit*>("name")->setText(typed);
    };
    for (const auto& [step, take] : steps) {
        type(step);
        take();
        settle();
        name = std::string("docs/") + step;
        EXPECT_NE(tab.entries->find(name), ArcEntryMap::None) << step;
    }
    ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
    // A refused name must hold the user back: the message comes while the step is being taken, and
    // the tab with the open field stays in front.
    type("a.txt");
    window.tabBar().step(1);
    EXPECT_EQ(user.said, std::vector{Tr(Str::CannotRenameNameExists)});
    EXPECT_EQ(&document.current(), &tab) << "where the user types another one";
    settle();
    window.list().findChild<QLineEdit*>("name")->setText("last");
    // Closing the window is such a step too, and the name is stored before it.
    EXPECT_TRUE(window.close());
    EXPECT_NE(tab.entries->find("docs/last"), ArcEntryMap::None);
}

// A tap on a touchpad is a press and a release at once, before a name that it ends has arrived.
TEST_F(ChangeCommands, ATypedNameCountsAlsoWhenAFolderIsTapped) {
    // setFocus() takes the keyboard from the field, and the mouse events follow without a turn of
    // the event loop, so they arrive while the name is still on its way.
    const auto tap = [&](QAbstractItemView& view, const QModelIndex& index, std::vector<QEvent::Type> events) {
        const QPointF place = view.visualRect(index).center();
        view.setFocus(Qt::MouseFocusReason);
        for (const QEvent::Type type : events) {
            QMouseEvent event(type, place, view.viewport()->mapToGlobal(place), Qt::LeftButton,
                              type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
            QCoreApplication::sendEvent(view.viewport(), &event);
        }
        settle();
    };
    // A persistent index is kept up to date by the model when rows move, which a plain one is not.
    const QPersistentModelIndex top = window.tree().model()->index(0, 0);
    window.list().selectEntry(entries().find("docs/b.txt"));
    run(Cmd::RenameEntry);
    window.list().findChild<QLineEdit*>("name")->setText("z.txt");
    tap(window.tree(), top, {QEvent::MouseButtonPress, QEvent::MouseButtonRelease});
    EXPECT_NE(entries().find("docs/z.txt"), ArcEntryMap::None);
    EXPECT_EQ(window.document().current().currentFolder, "");

    run(Cmd::NewFolder);
    window.list().findChild<QLineEdit*>("name")->setText("new");
    auto& list = dynamic_cast<QAbstractItemView&>(*window.list().currentWidget());
    // Press, release, double click and release is how Qt reports a double click. It opens docs,
    // the first row at the top of the archive.
    tap(list, list.model()->index(0, 0),
        {QEvent::MouseButtonPress, QEvent::MouseButtonRelease, QEvent::MouseButtonDblClick,
         QEvent::MouseButtonRelease});
    // The new folder is at the top, where it was typed, although docs is open by the time the name
    // is looked at.
    EXPECT_NE(entries().find("new"), ArcEntryMap::None);
    EXPECT_EQ(window.document().current().currentFolder, "docs");
}

// The click that brings the user back from the editor may be on a tool button.
TEST_F(ChangeCommands, EditedEntriesGoBackBeforeACommandHandsThemOn) {
    edit("edited");
    window.list().selectPaths({"docs/a.txt", "docs/b.txt"});
    // Yes puts the edit back before the copying. Cancel refuses the second edit and ends the
    // deletion, which otherwise would ask a third question of its own. The last three are for the
    // three drags.
    ScriptedUser user({{Button::Yes}, {Button::Cancel}, {Button::Yes}, {Button::Yes}, {Button::Yes}});
    run(Cmd::CopyEntries);
    const QList<QUrl> copied = QGuiApplication::clipboard()->mimeData()->urls();
    ASSERT_EQ(copied.size(), 2);
    EXPECT_EQ(ReadWhatIsThere(FromQString(copied[1].toLocalFile())), "edited");
    EXPECT_EQ(selected(), "docs/a.txt|docs/b.txt|");

    edit("edited again");
    run(Cmd::DeleteEntries);
    EXPECT_EQ(user.said.size(), 2u) << "nothing follows a Cancel";

    CMyTabCtrl& bar = window.tabBar();
    // A move has no button of its own, only held ones, while a press has both; the tab bar gets
    // them as from a real mouse.
    const auto moveOut = [&](QEvent::Type type, int by, Qt::MouseButtons held) {
        const QPoint place = bar.tabRect(0).center() + QPoint(0, by);
        const Qt::MouseButton button = type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton;
        QMouseEvent event(type, place, bar.mapToGlobal(place), button, held, {});
        QCoreApplication::sendEvent(&bar, &event);
    };
    // Three ways out by mouse: entries from the list, the tab with the right button, and the tab
    // with the left button.
    const std::function<void()> drags[] = {
        [&] { emit window.list().dragStarted(); },
        [&] { emit bar.findChild<RightDrag*>()->started(bar.tabRect(0).center()); },
        [&] {
            moveOut(QEvent::MouseButtonPress, 0, Qt::LeftButton);
            moveOut(QEvent::MouseMove, 300, Qt::LeftButton);
        },
    };
    for (const auto& drag : drags) {
        // The number of questions so far makes each text a new one, so that the copy differs from
        // what went back in the round before.
        edit(("edited for drag " + std::to_string(user.said.size())).c_str());
        const size_t before = user.said.size();
        QTimer::singleShot(0, [] { QDrag::cancel(); });  // or a drag would wait for the mouse
        drag();
        EXPECT_FALSE(window.findChild<QDrag*>()) << "others would get the old contents";
        // A box that opened inside the mouse handler would take the release of the button. The
        // question must therefore come later, and none may be there yet when drag() returns.
        EXPECT_EQ(user.said.size(), before) << "the mouse button is still held";
        EXPECT_TRUE(WaitFor([&] { return user.said.size() == before + 1; }));
    }
}

TEST_F(ChangeCommands, WhatWasSavedBesideAnEntryIsOfferedOnReturnAndBeforeTheArchiveLeavesByMouse) {
    const std::vector<uint32_t> entry = {entries().find("docs/b.txt")};
    const fs::path copy = TakeOutForOpening(window.document(), &window, entry, OpenFor::Showing).at(0);
    CMyTabCtrl& bar = window.tabBar();
    // Starts a drag of the archive's tab and tells whether a QDrag came of it. The old one has to
    // be gone first, or it would be found in place of a new one.
    const auto isDragged = [&] {
        settle();                                        // the last one has gone
        QTimer::singleShot(0, [] { QDrag::cancel(); });  // or it would wait for the mouse
        emit bar.findChild<RightDrag*>()->started(bar.tabRect(0).center());
        return window.findChild<QDrag*>() != nullptr;
    };
    // Two answers for each file: Cancel on the return, which leaves the matter open, and then Yes
    // or No when the tab is dragged, which settles it. That makes 2 * 2 = 4 questions, and the
    // second drag of a round starts without one.
    ScriptedUser user({{Button::Cancel}, {Button::Yes}, {Button::Cancel}, {Button::No}});
    for (const char* name : {"wanted.pdf", "unwanted.pdf"}) {
        std::ofstream(copy.parent_path() / name) << "exported";
        const size_t before = user.said.size();
        CheckShownArchive(window);
        // The operation must be over as well, or the drag below could fail for that reason instead
        // of the open question.
        ASSERT_TRUE(WaitFor([&] { return user.said.size() == before + 1 && !window.document().operation(); }));
        EXPECT_FALSE(isDragged()) << "the letter would lack " << name;
        ASSERT_TRUE(WaitFor([&] { return user.said.size() == before + 2 && !window.document().operation(); }));
        EXPECT_TRUE(isDragged()) << "he has answered";
    }
    EXPECT_NE(entries().find("docs/wanted.pdf"), ArcEntryMap::None);
    EXPECT_EQ(entries().find("docs/unwanted.pdf"), ArcEntryMap::None);
    EXPECT_EQ(user.said.size(), 4u);
}

TEST_F(ChangeCommands, AnEditThatWasPutOffIsOfferedAgainBeforeItsEntryIsTakenOut) {
    edit("edited");
    const fs::path extracted = folder / "out/b.txt";
    // Each way takes out docs/b.txt or the whole archive, and each must offer the waiting edit
    // again before it does so.
    const std::function<void()> ways[] = {
        [&] { run(Cmd::CopyEntries); },
        [&] { ExtractTo(window, folder / "out", Extracted::Meant, ExtractWay::AtOnce); },
        [&] { emit window.list().dragStarted(); },
        [&] { emit window.tabBar().findChild<RightDrag*>()->started(window.tabBar().tabRect(0).center()); },
    };
    const auto copied = [] { return HoldsTransfer(QGuiApplication::clipboard()->mimeData()); };
    // Emptied so that a transfer found there later can only come from this test.
    QGuiApplication::clipboard()->clear();
    window.list().selectPaths({"docs/b.txt"});
    {
        const ScriptedUser user;  // who cancels all
        EXPECT_FALSE(PutBackBeforeWork(window));
        for (const auto& takeOut : ways) {
            const size_t before = user.said.size();
            QTimer::singleShot(0, [] { QDrag::cancel(); });  // or a drag would wait for the mouse
            takeOut();
            EXPECT_TRUE(WaitFor([&] { return user.said.size() == before + 1; }));
            // One check serves the four ways: there is no drag, no extracted file and nothing on
            // the clipboard, whichever of them was tried.
            EXPECT_FALSE(window.findChild<QDrag*>() || IsThere(extracted) || copied());
        }
        window.list().selectPaths({"docs/a.txt"});
        ways[0]();
        EXPECT_TRUE(copied());
        // One question came from PutBackBeforeWork() and one from each of the four ways, which
        // makes 5. Copying a.txt, which nobody has edited, adds none.
        EXPECT_EQ(user.said.size(), 1 + std::size(ways)) << "others do without it";
    }
    window.list().selectPaths({"docs/b.txt"});
    const ScriptedUser user({ScriptedUser::Answer{Button::No}});
    ways[1]();
    EXPECT_EQ(ReadWhatIsThere(extracted), "b.txt") << "No means the old text";
}

TEST_F(ChangeCommands, AnEditWhoseEntryWasDeletedDoesNotComeBackWithEachExtraction) {
    edit("edited");
    // Cancel leaves the edit waiting, and Yes confirms the deletion of its entry. The extraction
    // of all the rest must not bring a third question about an edit that has no entry any more.
    ScriptedUser user({{Button::Cancel}, {Button::Yes}});
    EXPECT_FALSE(PutBackBeforeWork(window));
    window.list().selectPaths({"docs/b.txt"});
    run(Cmd::DeleteEntries);
    ASSERT_EQ(entries().find("docs/b.txt"), ArcEntryMap::None);
    ExtractTo(window, folder / "out", Extracted::All, ExtractWay::AtOnce);
    EXPECT_TRUE(IsThere(folder / "out/docs/a.txt"));
    EXPECT_EQ(user.said.size(), 2u);
}

// A large archive takes its time to take an entry back, and the user may look at something else meanwhile.
TEST_F(ChangeCommands, ACommandIsOffWhenTheUserHasGoneOnWhileAnEntryWentBack) {
    const std::vector<uint32_t> entry = {entries().find("docs/b.txt")};
    std::ofstream(TakeOutForOpening(window.document(), &window, entry, OpenFor::Showing).at(0)) << "edited";
    window.list().selectEntry(entries().find("docs/a.txt"));
    ScriptedUser user({{Button::Yes}, {Button::Yes}});
    // Plays the user who clicks c.txt while b.txt goes back into the archive. The deletion was
    // meant for a.txt, which is no longer selected when its turn comes.
    QObject::connect(&window.document(), &CKAVORODoc::operationChanged, &window,
                     [&] { window.list().selectEntry(entries().find("docs/c.txt")); });
    run(Cmd::DeleteEntries);
    // The one question was about the edit. The deletion has asked nothing, and all three entries
    // are still there.
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_EQ(entries().children(entries().find("docs")).size(), 3u);
    run(Cmd::DeleteEntries);
    EXPECT_EQ(entries().find("docs/c.txt"), ArcEntryMap::None) << "but not the next one";
}

TEST_F(ChangeCommands, WhatTheUserSelectsDuringAChangeStaysSelected) {
    CKAVORODoc& document = window.document();
    // The check picks the signal that comes while work is under way, and the timer lets the
    // selection change in a later turn of the event loop, as a click would. The connection stays,
    // so the renaming, the deletion and the adding below all meet the same click.
    QObject::connect(&document, &CKAVORODoc::busyChanged, &window, [&] {
        if (document.operation())
            QTimer::singleShot(0, &window, [&] { window.list().selectEntry(entries().find("docs/c.txt")); });
    });
    window.list().selectEntry(entries().find("docs/b.txt"));
    run(Cmd::RenameEntry);
    type(window.list(), "z.txt", Qt::Key_Return);
    EXPECT_EQ(selected(), "docs/c.txt|") << "and gets the next name";

    window.list().selectEntry(entries().find("docs/z.txt"));
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    run(Cmd::DeleteEntries);
    EXPECT_EQ(entries().find("docs/z.txt"), ArcEntryMap::None);
    EXPECT_EQ(selected(), "docs/c.txt|");

    // Adding files would select the new one, docs/more.txt, if the user had not gone to c.txt in
    // the meantime.
    window.list().selectEntry(entries().find("docs/a.txt"));
    std::ofstream(folder / "more.txt") << "more";
    Transfer transfer;
    transfer.files = {folder / "more.txt"};
    transfer.gesture = Transfer::AddCommand;
    transfer.target = {Transfer::Target::InArchive, &document.current(), "docs"};
    ASSERT_TRUE(TakeTransfer(document, &window, transfer));
    settle();
    EXPECT_NE(entries().find("docs/more.txt"), ArcEntryMap::None);
    EXPECT_EQ(selected(), "docs/c.txt|");
}

TEST_F(ChangeCommands, ANameMayBeTypedWhileTheLastOneIsStored) {
    const ScriptedUser user;
    // The checksum shows which contents stand behind a name. A path that is missing gives 0, which
    // makes the comparison at the end fail instead of reading past the entries.
    const auto sums = [&](std::initializer_list<const char*> paths) {
        std::vector<uint32_t> found;
        for (const char* path : paths) {
            const uint32_t entry = entries().find(path);
            found.push_back(entry == ArcEntryMap::None ? 0 : entries()[entry].crc);
        }
        return found;
    };
    const std::vector<uint32_t> before = sums({"docs/a.txt", "docs/b.txt", "docs/c.txt"});
    const TabData& tab = window.document().current();
    QTimer untilStored;
    // Looks every millisecond whether the file differs from the stamp that the tab knows: the
    // archive is then written, but its new listing has not yet been taken over.
    QObject::connect(&untilStored, &QTimer::timeout, &window, [&] {
        if (fileStamp(tab.path) == tab.stamp) return;
        untilStored.stop();
        // Time enough for the new listing, in which a.txt is the last one and no longer the first.
        QTimer::singleShot(200, &window, [&] { typeKeys({{Qt::Key_X, "x"}, {Qt::Key_Return, "\r"}}); });
    });
    // Typed while a.txt is being stored as z1.txt. The same entry is corrected to z0, and F2 with
    // Enter alone changes nothing. Down leads to b.txt, which becomes z2, and once more to c.txt,
    // whose field is left open with "z" in it. The x that untilStored sends later must still land
    // there and make zx.txt.
    const auto typeBehind = [&] {
        ASSERT_TRUE(window.document().operation());
        typeKeys({{Qt::Key_F2, ""}, {Qt::Key_Z, "z"}, {Qt::Key_0, "0"}, {Qt::Key_Return, "\r"}});  // was a slip
        typeKeys({{Qt::Key_F2, ""}, {Qt::Key_Return, "\r"}});  // another key slipped
        typeKeys({{Qt::Key_Down, ""}, {Qt::Key_F2, ""}, {Qt::Key_Z, "z"}, {Qt::Key_2, "2"}, {Qt::Key_Return, "\r"}});
        typeKeys({{Qt::Key_Down, ""}, {Qt::Key_F2, ""}, {Qt::Key_Z, "z"}});
        untilStored.start(1);
    };
    window.list().sortBy(0, Qt::AscendingOrder);
    window.list().selectEntry(entries().find("docs/a.txt"));
    run(Cmd::RenameEntry);
    // Connected for a single signal, as the names stored afterwards make the document busy again
    // and would start the typing anew.
    QObject::connect(
        &window.document(), &CKAVORODoc::busyChanged, &window, [&] { QTimer::singleShot(0, &window, typeBehind); },
        Qt::SingleShotConnection);
    type(window.list(), "z1.txt", Qt::Key_Return);
    EXPECT_TRUE(WaitFor([&] { return entries().find("docs/zx.txt") != ArcEntryMap::None; }));
    EXPECT_EQ(sums({"docs/z0.txt", "docs/z2.txt", "docs/zx.txt"}), before) << "each name is where it was typed";
    EXPECT_TRUE(user.said.empty());
}

// Whoever names one entry after the other does not wait to see where the last one has gone.
TEST_F(ChangeCommands, AfterANameTheArrowKeysLeadToTheOldNeighbours) {
    // The cases build on each other. As z.txt the first entry moves to the end, yet Down leads to
    // b.txt, which stood below it before. Renamed back to a.txt it moves to the top, yet Up leads
    // to c.txt. The third case repeats the first one with icons, where Right is the way on.
    const struct {
        ViewMode mode;
        Qt::Key arrow;
        const char *before, *name, *neighbour;
    } cases[] = {{ViewMode::Details, Qt::Key_Down, "docs/a.txt", "z.txt", "docs/b.txt|"},
                 {ViewMode::Details, Qt::Key_Up, "docs/z.txt", "a.txt", "docs/c.txt|"},
                 {ViewMode::LargeIcons, Qt::Key_Right, "docs/a.txt", "z.txt", "docs/b.txt|"}};
    window.list().sortBy(0, Qt::AscendingOrder);
    for (const auto& one : cases) {
        window.list().setViewMode(one.mode);
        window.list().selectEntry(entries().find(one.before));
        run(Cmd::RenameEntry);
        type(window.list(), one.name, Qt::Key_Return);
        ASSERT_TRUE(WaitFor([&] { return selected() == std::string("docs/") + one.name + "|"; })) << selected();
        typeKeys({{one.arrow, ""}});
        EXPECT_EQ(selected(), one.neighbour);
    }
}

// Sorted by name, those that have their new names may stand between the others.
TEST_F(ChangeCommands, ArrowKeysBetweenNamesLeadToEachEntryOnce) {
    window.list().sortBy(0, Qt::AscendingOrder);
    window.list().selectEntry(entries().find("docs/a.txt"));
    run(Cmd::RenameEntry);
    type(window.list(), "b1.txt", Qt::Key_Return);
    ASSERT_TRUE(WaitFor([&] { return selected() == "docs/b1.txt|"; })) << selected();
    typeKeys({{Qt::Key_Down, ""}});
    ASSERT_EQ(selected(), "docs/b.txt|");
    run(Cmd::RenameEntry);
    std::string whileStoring;
    // Runs while b.txt is being stored as b2.txt, when Down must already lead to c.txt. Going back
    // to b.txt afterwards undoes that step, so that the renamed entry is the selected one in the
    // end.
    const auto goOn = [&] {
        typeKeys({{Qt::Key_Down, ""}});
        whileStoring = selected();
        window.list().selectEntry(entries().find("docs/b.txt"));
    };
    QObject::connect(
        &window.document(), &CKAVORODoc::busyChanged, &window, [&] { QTimer::singleShot(0, &window, goOn); },
        Qt::SingleShotConnection);
    type(window.list(), "b2.txt", Qt::Key_Return);
    ASSERT_TRUE(WaitFor([&] { return selected() == "docs/b2.txt|"; })) << selected();
    EXPECT_EQ(whileStoring, "docs/c.txt|");
    // Down passes over b1.txt wherever the new names are sorted in, as that entry has had its
    // turn.
    typeKeys({{Qt::Key_Down, ""}});
    EXPECT_EQ(selected(), "docs/c.txt|");
}

TEST_F(ChangeCommands, ArrowKeysBetweenNamesKnowACorrectedSlipAndAPassedEntry) {
    window.list().sortBy(0, Qt::AscendingOrder);
    const auto name = [&](const char* typed) {
        run(Cmd::RenameEntry);
        type(window.list(), typed, Qt::Key_Return);
        ASSERT_TRUE(WaitFor([&] { return selected() == std::string("docs/") + typed + "|"; })) << selected();
    };
    // z.txt plays the slip and b1.txt its correction. The way on still starts from the place that
    // a.txt had at first, so b.txt and c.txt follow.
    window.list().selectEntry(entries().find("docs/a.txt"));
    name("z.txt");
    name("b1.txt");
    typeKeys({{Qt::Key_Down, ""}});
    EXPECT_EQ(selected(), "docs/b.txt|") << "which followed before the slip";
    typeKeys({{Qt::Key_Down, ""}});
    EXPECT_EQ(selected(), "docs/c.txt|") << "not the one that has its name already";

    // In another archive the same names are those of entries that still want one.
    fs::copy_file(folder / "a.zip", folder / "other.zip");
    window.openArchives({folder / "other.zip"});
    window.openFolder(entries().find("docs"));
    window.list().selectEntry(entries().find("docs/b.txt"));
    name("b0.txt");
    typeKeys({{Qt::Key_Down, ""}});
    // In the first archive b1.txt was passed over; here it is an entry like the others.
    EXPECT_EQ(selected(), "docs/b1.txt|");
}

TEST_F(ChangeCommands, AnArchiveThatArrivesWhileNamesAreTypedGetsNoneOfThem) {
    fs::copy_file(folder / "a.zip", folder / "other.zip");
    const std::string other = folder / "other.zip";
    window.list().sortBy(0, Qt::AscendingOrder);
    window.list().selectEntry(entries().find("docs/a.txt"));
    run(Cmd::RenameEntry);
    // Asks as a second start of the program would, while a field is open. Both archives have the
    // same entries, so if other.zip came to the front at once, the keys below would rename its
    // b.txt.
    window.answerInstance({{"request", "open"}, {"archive", QByteArray::fromStdString(other)}, {"mode", "plain"}});
    type(window.list(), "a1.txt", Qt::Key_Return);
    typeKeys({{Qt::Key_Down, ""}, {Qt::Key_F2, ""}, {Qt::Key_B, "b"}, {Qt::Key_2, "2"}, {Qt::Key_Return, "\r"}});
    ASSERT_TRUE(WaitFor([&] { return entries().find("docs/b2.txt") != ArcEntryMap::None; }));
    EXPECT_TRUE(WaitFor([&] { return window.document().current().path == other; })) << "it comes in the end";
}

TEST_F(ChangeCommands, HomeAndEndFindTheNextEntryWhileTheOutermostOneGetsItsName) {
    // In each case the outermost entry gets a name that takes it to the other end, and the key
    // that leads to that place must then find its neighbour. The names go from a, b, c to c, y, z,
    // then to 0, 1, c and last to 0, 0a, 3, so each case starts from what the one before has left.
    const struct {
        Qt::Key way;
        const char *outermost, *next, *name;
        std::pair<int, const char*> nextName;
    } cases[] = {{Qt::Key_Home, "docs/a.txt", "docs/b.txt", "y.txt", {Qt::Key_Z, "z"}},
                 {Qt::Key_End, "docs/z.txt", "docs/y.txt", "0.txt", {Qt::Key_1, "1"}},
                 {Qt::Key_PageDown, "docs/c.txt", "docs/1.txt", "0a.txt", {Qt::Key_3, "3"}}};
    window.list().sortBy(0, Qt::AscendingOrder);
    for (const auto& one : cases) {
        // Taken before the renaming: the names alone would also be right if the two entries had
        // been mixed up.
        const uint32_t first = entries()[entries().find(one.outermost)].crc;
        const uint32_t second = entries()[entries().find(one.next)].crc;
        window.list().selectEntry(entries().find(one.outermost));
        run(Cmd::RenameEntry);
        // Sent while the first name is being stored, so the list still shows the outermost entry
        // in its old place.
        const auto typeBehind = [&] {
            ASSERT_TRUE(window.document().operation());
            typeKeys({{one.way, ""}, {Qt::Key_F2, ""}, one.nextName, {Qt::Key_Return, "\r"}});
        };
        QObject::connect(
            &window.document(), &CKAVORODoc::busyChanged, &window, [&] { QTimer::singleShot(0, &window, typeBehind); },
            Qt::SingleShotConnection);
        type(window.list(), one.name, Qt::Key_Return);
        const std::string nextName = std::string("docs/") + one.nextName.second + ".txt";
        ASSERT_TRUE(WaitFor([&] { return entries().find(nextName) != ArcEntryMap::None; })) << nextName;
        ASSERT_NE(entries().find(std::string("docs/") + one.name), ArcEntryMap::None) << one.name;
        EXPECT_EQ(entries()[entries().find(std::string("docs/") + one.name)].crc, first);
        EXPECT_EQ(entries()[entries().find(nextName)].crc, second);
    }
}

// The list would take what is typed behind it for the first letters of an entry, and open that with Enter.
TEST_F(ChangeCommands, AKeyThatComesDuringOtherWorkSaysSo) {
    window.list().selectEntry(entries().find("docs/b.txt"));
    constexpr int keys[] = {Qt::Key_F2, Qt::Key_Delete, (Qt::CTRL | Qt::Key_C).toCombined()};
    for (const int key : keys) {
        // A user for each key, so that `said` holds the answer to that key alone.
        const ScriptedUser user;
        {
            // The operation ends with this block. Until then F2, Delete and Ctrl+C cannot be
            // carried out, and each must bring one message instead of being lost.
            const RunningOperation copying(window.document(), OperationKind::ToWorkFolder);
            typeKeys({{key, ""}});
        }
        EXPECT_EQ(user.said, std::vector{Tr(Str::ArchiverBusy)});
    }
}

TEST_F(ChangeCommands, NamesMayBeTypedWhileTheWindowHasNoTime) {
    const ScriptedUser user;
    const uint32_t a = entries()[entries().find("docs/a.txt")].crc, b = entries()[entries().find("docs/b.txt")].crc;
    window.list().sortBy(0, Qt::AscendingOrder);
    window.list().selectEntry(entries().find("docs/a.txt"));
    run(Cmd::RenameEntry);
    // The event loop does not turn between these keys, so the list must find b.txt before the
    // first name has been stored.
    typeKeys({{Qt::Key_Y, "y"}, {Qt::Key_Return, "\r"}, {Qt::Key_Down, ""}});
    // Set before F2 is sent, so that "z" and Enter come at the first chance, even if the event
    // loop turns while F2 is still being handled.
    QTimer::singleShot(0, &window, [&] { typeKeys({{Qt::Key_Z, "z"}, {Qt::Key_Return, "\r"}}); });
    typeKeys({{Qt::Key_F2, ""}});
    ASSERT_TRUE(WaitFor([&] { return entries().find("docs/z.txt") != ArcEntryMap::None; }));
    ASSERT_NE(entries().find("docs/y.txt"), ArcEntryMap::None);
    // The checksums show that the first name went to a.txt and the second to b.txt.
    EXPECT_EQ(entries()[entries().find("docs/y.txt")].crc, a);
    EXPECT_EQ(entries()[entries().find("docs/z.txt")].crc, b);
}

TEST_F(ChangeCommands, ANameThatHadToWaitIsRefusedWithItsEntry) {
    const ScriptedUser user;
    // Stands for a field over b.txt that is finished while a.txt is being stored. The name c.txt
    // is taken, but that can be told only when the waiting name has its turn.
    const auto typeBehind = [&] { emit window.list().nameEntered(entries().find("docs/b.txt"), "c.txt"); };
    QObject::connect(
        &window.document(), &CKAVORODoc::busyChanged, &window, [&] { QTimer::singleShot(0, &window, typeBehind); },
        Qt::SingleShotConnection);
    window.list().selectEntry(entries().find("docs/a.txt"));
    run(Cmd::RenameEntry);
    type(window.list(), "z.txt", Qt::Key_Return);
    ASSERT_TRUE(WaitFor([&] { return !user.said.empty(); }));
    // The user may be elsewhere by then, so the message begins with the entry and the name that it
    // is about.
    EXPECT_EQ(user.said, std::vector{"'b.txt' → 'c.txt'\n\n" + Tr(Str::CannotRenameNameExists)});
}

TEST_F(ChangeCommands, TheClickThatEndsANameSelectsWhatItMeets) {
    // A click has two effects, played here one after the other: the view takes the keyboard, which
    // ends the name, and the entry under the mouse is selected. Both happen before the event loop
    // turns and the name can be stored.
    const auto typeAndClick = [&](const QString& name, const char* next) {
        window.list().findChild<QLineEdit*>("name")->setText(name);
        auto* view = static_cast<QAbstractItemView*>(window.list().currentWidget());
        view->setFocus(Qt::MouseFocusReason);
        window.list().selectEntry(entries().find(next));
        settle();
    };
    window.list().selectEntry(entries().find("docs/a.txt"));
    run(Cmd::RenameEntry);
    typeAndClick("z.txt", "docs/b.txt");
    EXPECT_NE(entries().find("docs/z.txt"), ArcEntryMap::None);
    EXPECT_EQ(selected(), "docs/b.txt|") << "and not the renamed one, as the next key may be Delete";
    // A new folder would be selected in its turn, so here too the click has to win.
    run(Cmd::NewFolder);
    typeAndClick("new", "docs/c.txt");
    EXPECT_NE(entries().find("docs/new"), ArcEntryMap::None);
    EXPECT_EQ(selected(), "docs/c.txt|");
}

TEST_F(ChangeCommands, AfterANameTheNextKeyMeansTheEntryToWhichTheUserHasGoneMeanwhile) {
    // Selects at the moment when the document announces a new listing. The old one still holds
    // then, as b.txt is found under its old name, and the choice must be carried over to the new
    // one.
    const auto goBeforeTheListChanges = [&](const char* entry) {
        QObject::connect(
            &window.document(), &CKAVORODoc::listingComes, &window,
            [&, entry] { window.list().selectEntry(entries().find(entry)); }, Qt::SingleShotConnection);
    };
    window.list().selectEntry(entries().find("docs/b.txt"));
    run(Cmd::RenameEntry);
    window.list().findChild<QLineEdit*>("name")->setText("y.txt");
    static_cast<QAbstractItemView*>(window.list().currentWidget())->setFocus(Qt::MouseFocusReason);
    // The user goes away to a.txt and, just before the listing changes, back to the renamed entry.
    // It must be found again under its new name.
    window.list().selectEntry(entries().find("docs/a.txt"));
    goBeforeTheListChanges("docs/b.txt");
    settle();
    EXPECT_EQ(selected(), "docs/y.txt|") << "back to the same one, to correct it";

    run(Cmd::RenameEntry);
    // This time he ends at c.txt, which must win over the entry that has just got its name.
    goBeforeTheListChanges("docs/c.txt");
    type(window.list(), "z.txt", Qt::Key_Return);
    EXPECT_NE(entries().find("docs/z.txt"), ArcEntryMap::None);
    EXPECT_EQ(selected(), "docs/c.txt|");
}

TEST_F(ChangeCommands, TheClickThatBringsTheUserBackFromAnEditorSelectsWhatItMeets) {
    // The edited entry is docs/b.txt both times; the click meets first another entry and then that
    // very one. The text is the clicked path, so the second edit differs from the first and is
    // offered too.
    for (const char* clicked : {"docs/c.txt", "docs/b.txt"}) {
        edit(clicked);
        window.list().selectEntry(entries().find(clicked));
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        CheckShownArchive(window);
        EXPECT_TRUE(WaitFor([&] { return user.said.size() == 1 && !window.document().operation(); }));
        settle();
        EXPECT_EQ(selected(), std::string(clicked) + "|") << "the next key may be Delete";
    }
}

TEST_F(ChangeCommands, TheFolderThatTheUserOpensWhenHeComesBackFromAnEditorStays) {
    struct {
        // `left` is the folder shown when the user goes to the editor, `opened` the one he chooses
        // as he comes back, and `shown` the one that must be open in the end. In the first case he
        // has moved from docs to the top and stays there. In the second he has not moved, so the
        // window may go to docs, where the edit went.
        const char *left, *opened, *shown, *text;
    } const cases[] = {{"docs", "", "", "edited"}, {"", "", "docs", "edited again"}};
    for (const auto& one : cases) {
        QApplication::setActiveWindow(&window);
        window.openFolder(entries().find(one.left));
        settle();
        edit(one.text);  // only now, as the window that becomes active asks by itself
        // Stands for the way to the editor; what is opened after this line belongs to the return.
        QApplication::setActiveWindow(nullptr);
        window.openFolder(entries().find(one.opened));
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        CheckShownArchive(window);
        EXPECT_TRUE(WaitFor([&] { return user.said.size() == 1 && !window.document().operation(); }));
        settle();
        EXPECT_EQ(window.document().current().currentFolder, one.shown) << "what is pasted next goes there";
    }
}

TEST_F(ChangeCommands, KeysMeanAnEditThatIsBackAndNotItsFolder) {
    QApplication::setActiveWindow(&window);
    window.openFolder(ArcEntryMap::None);
    // The keyboard starts in the tree at the top of the archive. After the edit is back it must be
    // the list's turn, or Delete would be for a folder and not for b.txt.
    window.tree().setFocus();
    settle();
    edit("docs/b.txt");  // only now, as the window that becomes active asks by itself
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    CheckShownArchive(window);
    EXPECT_TRUE(WaitFor([&] { return user.said.size() == 1 && !window.document().operation(); }));
    settle();
    EXPECT_EQ(selected(), "docs/b.txt|");
    EXPECT_TRUE(window.document().listFocus());
}

TEST_F(ChangeCommands, AnEditThatCouldNotGoBackIsOfferedOnceItsArchiveIsThereAgain) {
    edit("docs/b.txt, edited");
    // Moved to another folder, so the archive is missing at its path but can come back unchanged.
    const fs::path archive = folder / "a.zip", elsewhere = folder / "far/away/a.zip";
    fs::create_directories(elsewhere.parent_path());
    fs::rename(archive, elsewhere);
    // Two boxes come while the archive is away, and Cancel leaves the edit waiting. The third
    // comes once the file is back at its place, and Yes stores the edit.
    ScriptedUser user(
        {ScriptedUser::Answer{Button::Ok}, ScriptedUser::Answer{Button::Cancel}, ScriptedUser::Answer{Button::Yes}});
    CheckShownArchive(window);
    EXPECT_TRUE(WaitFor([&] { return user.said.size() == 2 && !window.document().operation(); }));
    settle();
    fs::rename(elsewhere, archive);
    CheckShownArchive(window);
    EXPECT_TRUE(WaitFor([&] { return user.said.size() == 3 && !window.document().operation(); }));
    settle();
    // "docs/b.txt, edited" has 10 + 8 = 18 characters, while the old text "b.txt" had 5.
    EXPECT_EQ(entries()[entries().find("docs/b.txt")].size, 18);
}

TEST_F(ChangeCommands, NoTwoItemsOfAContextMenuShareALetter) {
    const auto check = [](QWidget& pane, const QPoint& place, const char* expected) {
        QStringList texts;
        // The menu runs an event loop of its own inside the emit below, so the timer must be set
        // before it. It reads the items and closes the menu, without which the emit would not
        // return.
        QTimer::singleShot(0, &pane, [&texts] {
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            ASSERT_TRUE(menu);
            for (const QAction* item : menu->actions()) texts << item->text();
            menu->close();
        });
        emit pane.customContextMenuRequested(place);
        settle();
        // Shows that the menu meant by this case has opened, as the letters of another one would
        // prove nothing about it.
        EXPECT_TRUE(texts.join('|').contains(expected)) << texts.join('|').toStdString();
        std::set<QKeySequence> letters;
        for (const QString& text : texts) {
            const QKeySequence letter = QKeySequence::mnemonic(text);
            // insert() reports false for a letter that is already in the set. Items without a
            // letter do not count.
            EXPECT_TRUE(letter.isEmpty() || letters.insert(letter).second) << text.toStdString();
        }
    };
    const QPoint outside(-5, -5);  // leaves the selection alone
    settle();
    check(window.tree(), window.tree().visualRect(window.tree().currentIndex()).center(), "Path");
    check(window.tree(), outside, "全解凍");
    check(window.list(), outside, "すべて選択");
    window.list().selectEntry(entries().find("docs/b.txt"));
    check(window.list(), outside, "テキストエディタ");
    window.openFolder(ArcEntryMap::None);
    window.list().selectEntry(entries().find("docs"));
    check(window.list(), outside, "フォルダ作成");
}

TEST_F(ChangeCommands, SeveralFoldersAreNotOfferedToBeOpened) {
    window.openFolder(ArcEntryMap::None);
    run(Cmd::NewFolder);
    type(window.list(), "new", Qt::Key_Return);
    const auto offersToOpen = [&] {
        // The menu is searched for the action itself, so the item has to be left out and not just
        // greyed.
        const QAction* open = window.commands().action(Cmd::OpenSelectedEntries);
        bool isOffered = false;
        QTimer::singleShot(0, &window, [&] {
            QWidget* menu = QApplication::activePopupWidget();
            ASSERT_TRUE(menu);
            isOffered = menu->actions().contains(open);
            menu->close();
        });
        emit window.list().customContextMenuRequested({-5, -5});  // outside, which leaves the selection alone
        return isOffered;
    };
    // Two folders cannot be opened together, while two files can, as the second half shows.
    window.list().selectPaths({"docs", "new"});
    ASSERT_EQ(selected(), "docs|new|");
    EXPECT_FALSE(offersToOpen());
    window.openFolder(entries().find("docs"));
    window.list().selectPaths({"docs/a.txt", "docs/b.txt"});
    EXPECT_TRUE(offersToOpen());
}

TEST_F(ChangeCommands, TheEntryAboveADeletedOneIsSelected) {
    // No must leave the entry alone, and Yes deletes it. It stood in row 1, so row 0 with a.txt is
    // selected next.
    ScriptedUser user({{Button::No}, {Button::Yes}});
    window.list().selectEntry(entries().find("docs/b.txt"));
    run(Cmd::DeleteEntries);
    EXPECT_NE(entries().find("docs/b.txt"), ArcEntryMap::None);
    run(Cmd::DeleteEntries);
    EXPECT_EQ(entries().find("docs/b.txt"), ArcEntryMap::None);
    EXPECT_EQ(selected(), "docs/a.txt|");
}

TEST_F(ChangeCommands, AFileThatWasMovedOutMayBeTheOnlyOneOnceItsEntryIsDeleted) {
    const std::vector<uint32_t> both = {entries().find("docs/b.txt"), entries().find("docs/c.txt")};
    const std::vector<std::string> copies = TakeOutForOpening(window.document(), &window, both, OpenFor::Showing);
    ASSERT_EQ(copies.size(), 2u);
    // Moved out before the deletion, so that no copy is in the work folder while the entry goes.
    for (const fs::path copy : copies) fs::rename(copy, folder / copy.filename());
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    window.list().selectPaths({"docs/b.txt"});
    run(Cmd::DeleteEntries);
    for (const fs::path copy : copies) fs::rename(folder / copy.filename(), copy);  // as a file manager undoes its move
    // The copy of b.txt may now be the last one of that file and counts as work to be kept. That
    // of c.txt can be taken out of the archive again and does not.
    EXPECT_EQ(WorkIn(window.document().current().workFolder), std::vector<fs::path>{copies.front()});
}

TEST_F(ChangeCommands, ADeletionNamesWhatGoes) {
    // Two times No, so that the second question meets the same entries as the first.
    ScriptedUser user({{Button::No}, {Button::No}});
    window.openFolder(entries().find("docs"));
    window.list().selectPaths({"docs/a.txt", "docs/b.txt"});
    run(Cmd::DeleteEntries);
    window.document().setListFocus(false);
    run(Cmd::DeleteEntries);
    ASSERT_EQ(user.said.size(), 2u);
    // From the list the question names the entries without their folder, which stands at its end;
    // from the tree it names the folder itself, with a slash.
    EXPECT_TRUE(user.said[0].contains("\na.txt\nb.txt\n") && user.said[0].endsWith("/docs")) << "more than is in sight";
    EXPECT_TRUE(user.said[1].contains("\ndocs/\n")) << "where nothing is selected in the list";
}

TEST_F(ChangeCommands, KeysMeanTheFilesThatHaveJustArrivedAlsoAfterAClickInTheTree) {
    QApplication::setActiveWindow(&window);
    window.tree().setFocus();
    settle();
    ASSERT_FALSE(window.document().listFocus());
    Transfer transfer;
    transfer.gesture = Transfer::AddCommand;
    transfer.target = {Transfer::Target::InArchive, &window.document().current(), "docs"};
    const auto add = [&](const char* name) {
        std::ofstream(folder / name) << name;
        transfer.files = {folder / name};
        ASSERT_TRUE(TakeTransfer(window.document(), &window, transfer));
        settle();
    };
    // The file goes into docs while the top is shown, so docs is selected in its place. The focus
    // stays with the tree, where Delete does nothing at the top of the archive.
    window.openFolder(ArcEntryMap::None);
    add("first.txt");
    EXPECT_EQ(selected(), "docs|");
    EXPECT_FALSE(window.document().listFocus()) << "Delete is not for the folder that took the file";
    window.openFolder(entries().find("docs"));
    // A folder that comes into being with its first file. It stands for that file in the list, and
    // the list gets the focus this time, as the tree marks docs, which Delete would take as a
    // whole.
    transfer.target.folder = "docs/sub";
    add("inner.txt");
    EXPECT_EQ(selected(), "docs/sub|");
    EXPECT_TRUE(window.document().listFocus()) << "Delete would be for all of the folder around it";
    window.tree().setFocus();
    transfer.target.folder = "docs";
    add("more.txt");
    EXPECT_EQ(selected(), "docs/more.txt|");
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    run(Cmd::DeleteEntries);
    EXPECT_EQ(entries().find("docs/more.txt"), ArcEntryMap::None);
    EXPECT_NE(entries().find("docs/a.txt"), ArcEntryMap::None) << "not the folder that the tree marks";
    EXPECT_TRUE(window.list().isAncestorOf(window.focusWidget())) << "the arrow keys go on from there";
}

// As after "zip -r" where a file has become a folder since the first time.
TEST_F(ChangeCommands, AFolderIsNotTheFileBesideItThatHasItsName) {
    // The first zip stores a plain file called docs, and the second adds docs/a.txt and
    // docs/b.txt, so one archive has a file and a folder of the same name. The steps are joined
    // with &&, so a failure in one of them ends the test here.
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && mkdir new && echo file >new/docs && cd new && " +
                           "zip -q ../twins.zip docs && cd ../in && zip -qr ../twins.zip docs/a.txt docs/b.txt")
                              .c_str()),
              0);
    ScriptedUser user({{Button::Yes}, {Button::Yes}});
    window.openArchives({folder / "twins.zip"});
    // find() goes by the path alone, which fits both; the kind ArcName::Tree says that the folder
    // is meant.
    const auto folderOf = [&] { return entries().findNamed({"docs", ArcName::Tree}); };
    window.openFolder(folderOf());
    run(Cmd::Refresh);
    EXPECT_EQ(window.list().rows().rowCount(), 2) << "the folder's entries are shown again";
    // Deleted once from the tree and once from the list. The copy kept beforehand is put back
    // after each round, and Refresh reads it in, so both rounds meet the same archive.
    for (const bool fromList : {false, true}) {
        fs::copy_file(folder / "twins.zip", folder / "kept.zip", fs::copy_options::overwrite_existing);
        window.openFolder(fromList ? ArcEntryMap::None : folderOf());
        if (fromList) window.list().selectEntry(folderOf());
        window.document().setListFocus(fromList);
        run(Cmd::DeleteEntries);
        EXPECT_EQ(folderOf(), ArcEntryMap::None);
        // The file of that name must survive the deletion of the folder.
        EXPECT_NE(entries().find("docs"), ArcEntryMap::None) << fromList;
        fs::rename(folder / "kept.zip", folder / "twins.zip");
        run(Cmd::Refresh);
    }
}

TEST_F(ChangeCommands, WithoutTheTreeCommandsMeanTheList) {
    window.tree().setFocus();
    settle();
    // Now neither pane has the keyboard, and the tree counts only because it had it last.
    window.addressBar().takeFocus();
    settle();
    ASSERT_FALSE(window.document().listFocus()) << "the tree was used last";
    // With the tree hidden, commands that still meant it would act on a folder that is marked
    // nowhere.
    run(Cmd::ToggleFolderTree);
    EXPECT_TRUE(window.document().listFocus());
}

TEST_F(ChangeCommands, WhoIsToldThatANameIsRefusedCanCloseTheWindow) {
    ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
    window.document().setListFocus(false);
    run(Cmd::RenameEntry);
    // The name is refused, and the field opens again with the same text in it. Closing the window
    // ends that field too, but must not ask for the name once more, so the count stays at 1.
    type(window.tree(), "..", Qt::Key_Return);
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(window.close());
    EXPECT_EQ(user.said.size(), 1u);
}

// The tree's menu names a folder while the list shows another one, and so does whoever clicks there too early.
TEST_F(ChangeCommands, ARefusedNameIsTypedOverTheSameFolderAgain) {
    ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
    window.document().setListFocus(false);
    run(Cmd::RenameEntry);
    // The field was opened over docs, and only then does the list go to the top. The refused name
    // must come back over docs; over what is shown now, it would be the name of the archive.
    window.openFolder(ArcEntryMap::None);
    type(window.tree(), "..", Qt::Key_Return);
    EXPECT_EQ(user.said.size(), 1u);
    type(window.tree(), "papers", Qt::Key_Return);
    EXPECT_NE(entries().find("papers/a.txt"), ArcEntryMap::None);
    // The archive file still has its name, so "papers" went to the folder.
    EXPECT_TRUE(IsThere(folder / "a.zip"));
}
