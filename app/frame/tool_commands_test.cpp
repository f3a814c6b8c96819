/*
 * Tests commands through a real window with two open archives, and the right mouse button on a
 * bare widget. The fixture stores and opens the archives, and run() triggers a command as a menu
 * would. What the user would see is caught by a ScriptedUser or a dialog hook and compared as
 * text.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QContextMenuEvent>
#include <QMouseEvent>

#include "app/core/application.h"
#include "app/core/scripted_user.h"
#include "app/frame/main_frame.h"
#include "app/operations/store_files.h"
#include "app/views/entry_view.h"
#include "app/views/right_drag.h"
#include "app/widgets/long_text.h"
#include "common/files/hash.h"
#include "common/look/text.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"

namespace {

class ToolCommands : public FolderTest {
protected:
    void SetUp() override {
        // The folder grows between the rounds: a.zip gets docs/a, while b.zip gets docs/a and
        // docs/b. The last one opened, b.zip, is the current tab.
        for (const std::string name : {"a", "b"}) {
            write(folder / "docs" / name, name);
            ArcOperation operation;
            const ArcFile archive{.path = folder / (name + ".zip"), .type = ArchiveTypeCode::Zip};
            ASSERT_TRUE(StoreFiles(archive, {folder / "docs"}, {}, operation).done());
            window.openArchives({archive.path});
        }
    }
    void run(Cmd command) {
        // A disabled action ignores trigger(), so the states must be brought up to date first.
        window.commands().update();
        window.commands().action(command)->trigger();
    }

    // Must stand before the window, which is built from it and has to be destroyed earlier.
    CKAVOROApp application;
    CMainFrame window{application};
};

}  // namespace

TEST_F(ToolCommands, PropertiesMeanThePaneInUse) {
    EXPECT_TRUE(window.commands().action(Cmd::ShowProperties)->shortcuts().contains(QKeySequence("Alt+Return")));
    const ArcEntryMap& entries = *window.document().current().entries;
    ScriptedUser user;
    // Nothing is selected in the list yet, so the first properties are those of the archive.
    window.openFolder(entries.find("docs"));
    run(Cmd::ShowProperties);
    window.list().selectEntry(entries.find("docs/a"));
    run(Cmd::ShowProperties);
    // The entry stays selected, yet with the focus away from the list the open folder is meant.
    window.document().setListFocus(false);
    run(Cmd::ShowProperties);
    EXPECT_EQ(user.said, (std::vector<QString>{"b.zip のプロパティ", "a のプロパティ", "docs のプロパティ"}));
}

TEST_F(ToolCommands, TheHashListCoversAllTabs) {
    QString listing;
    // Set up before the command runs, because the command returns only after the dialog has been
    // closed.
    WhenDialogOpens([&](QWidget* dialog) {
        listing = dialog->findChild<LongText*>()->text();
        dialog->close();
    });
    run(Cmd::ListSha256);
    CCalcHash both;
    // One checksum runs over the bytes of both archives in the order of their tabs; swapping them
    // would give another value.
    both.Update(read(folder / "a.zip") + read(folder / "b.zip"));
    EXPECT_TRUE(listing.contains(ToQString(both.FinalHex()))) << FromQString(listing);
}

TEST(RightDrag, TheMenuWaitsForTheReleaseAndADragHasNone) {
    QWidget widget;
    widget.setContextMenuPolicy(Qt::CustomContextMenu);
    std::string seen;
    QObject::connect(&widget, &QWidget::customContextMenuRequested, [&] { seen += "menu "; });
    QObject::connect(new RightDrag(widget, [](const QPoint&) { return true; }), &RightDrag::started,
                     [&] { seen += "drag "; });
    const auto mouse = [&](QEvent::Type type, int x, Qt::MouseButtons held) {
        QMouseEvent event(type, QPointF(x, 5), QPointF(x, 5), Qt::RightButton, held, {});
        QApplication::sendEvent(&widget, &event);
    };
    // A move of 1 is too short for a drag and ends in a menu, one of 50 starts a drag and must end
    // without a menu.
    for (const int distance : {1, 50}) {
        mouse(QEvent::MouseButtonPress, 5, Qt::RightButton);
        // Some desktops ask for the menu at the press already. Nothing may be seen of it before
        // the release.
        QContextMenuEvent early(QContextMenuEvent::Mouse, {5, 5}, {5, 5});
        QApplication::sendEvent(&widget, &early);
        mouse(QEvent::MouseMove, 5 + distance, Qt::RightButton);
        seen += "release ";
        mouse(QEvent::MouseButtonRelease, 5 + distance, {});
        // Lets whatever the release has queued happen before the next round adds to the text.
        QApplication::processEvents();
    }
    EXPECT_EQ(seen, "release menu drag release ");
}
