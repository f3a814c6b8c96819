/*
 * Drives the small dialogs as a user would and checks what they return or store. Each dialog call
 * blocks until it is closed, so WhenDialogOpens() must be given the clicks beforehand; a box that
 * opens from within a dialog needs its own call, made before the press that brings it up. The file
 * picker tests work on folders or the process's current folder, and the date test on the real
 * settings, so these put things back at the end.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QFileDialog>
#include <QLineEdit>
#include <QTreeView>
#include <QTreeWidget>
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "app/dialogs/control_numbers.h"
#include "app/dialogs/file_picker.h"
#include "app/dialogs/name_menu.h"
#include "app/widgets/control_numbers.h"
#include "app/widgets/name_list_dialog.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

TEST(NameList, KeepsEachNameOnce) {
    // In each case the first row is renamed unless renamed is null, then OK is pressed. The
    // results show the rules: empty names vanish, names are sorted, and case does not tell them
    // apart, so renaming "a" to "B" beside "b" leaves just "b;". Text with semicolons becomes
    // several names.
    const struct {
        const char *given, *renamed, *expected;
    } cases[] = {
        {";;a;;b;", nullptr, "a;b;"}, {"b;a;B", nullptr, "a;b;"},    {"a;b;", "c*", "b;c*;"}, {"a;b;", "B", "b;"},
        {"a;b;", "x/y", "a;b;"},      {"a;b;", "c*; d;", "b;c*;d;"}, {"", nullptr, ""}};
    for (const auto& c : cases) {
        QString names = c.given;
        WhenDialogOpens([&](QWidget* dialog) {
            if (c.renamed) {
                const bool isForbidden = QString(c.renamed).contains('/');
                // Starts as true where no message is expected, so that the loop below does not
                // wait for one.
                bool told = !isForbidden;
                if (isForbidden) {
                    WhenDialogOpens([&](QWidget* box) {
                        told = true;
                        Press(box, Button::Ok);
                    });
                }
                auto* list = Control<QTreeWidget>(dialog, NameListControl::Names);
                list->editItem(list->topLevelItem(0), 0);
                auto* field = list->findChild<QLineEdit*>();
                field->setText(c.renamed);
                PressKey(field, Qt::Key_Return);
                // Runs at least once, to let the finished edit take effect. For a forbidden name
                // it goes on until the message box has been answered; pressing OK earlier would
                // meet a dialog that is still busy with it.
                do QCoreApplication::processEvents();
                while (!told);
            }
            Press(dialog, Button::Ok);
        });
        // The string is both input and output: the dialog starts from it and leaves the edited
        // list in it.
        EXPECT_TRUE(AskNameList(nullptr, "", "", names));
        EXPECT_EQ(names, c.expected) << c.given;
    }
}

// The access letter of OK leaves the focus in the row's field.
TEST(NameList, OkTakesTheNameThatIsBeingTyped) {
    QString names = "a;";
    WhenDialogOpens([](QWidget* dialog) {
        // A field has the keyboard focus only in an active window, and the open editor with focus
        // is what this test is about.
        EXPECT_TRUE(WaitFor([dialog] { return dialog->isActiveWindow(); }));
        Press(dialog, NameListControl::Add);
        Control<QTreeWidget>(dialog, NameListControl::Names)->findChild<QLineEdit*>()->setText("*.bak");
        Press(dialog, Button::Ok);
    });
    EXPECT_TRUE(AskNameList(nullptr, "", "", names));
    // The typed name was still in the editor when OK was pressed, yet it is there, and sorted
    // before "a".
    EXPECT_EQ(names, "*.bak;a;");
}

TEST(NameList, ANewRowMayGoWhileItsDeletionIsAskedAbout) {
    QString names = "a;";
    WhenDialogOpens([](QWidget* dialog) {
        const auto* list = Control<QTreeWidget>(dialog, NameListControl::Names);
        Press(dialog, NameListControl::Add);
        WhenDialogOpens([list](QWidget* question) {  // it takes the focus from the row's field
            // The untouched new row has no name and disappears once its field loses the focus,
            // which leaves one row. Yes is pressed only then, so the answer concerns a row that is
            // already gone, and "a" must survive it.
            EXPECT_TRUE(WaitFor([list] { return list->topLevelItemCount() == 1; }));
            Press(question, Button::Yes);
        });
        Press(dialog, NameListControl::Remove);
        Press(dialog, Button::Ok);
    });
    EXPECT_TRUE(AskNameList(nullptr, "", "", names));
    EXPECT_EQ(names, "a;");
}

TEST(FilePicker, TakesFilesAndFoldersTogether) {
    std::error_code reason;
    const std::filesystem::path folder = CreateTempWorkFolder("stage", reason);
    std::ofstream(folder / "a") << "one letter";
    std::filesystem::create_directory(folder / "sub");
    WhenDialogOpens([&](QWidget* dialog) {
        auto* list = dialog->findChild<QTreeView*>("treeView");
        while (list->model()->rowCount(list->rootIndex()) < 2) QCoreApplication::processEvents();
        // The model lists a folder in the background, so selecting before both entries have
        // arrived would pick too few.
        list->selectAll();
        Press(dialog, PickerControl::RemoveSources);
        Press(dialog, PickerControl::Take);
    });
    PickedFiles picked = PickFilesAndFolders(nullptr, "", folder, PickFor::Archive);
    // Sorted because the order in which the selection comes back does not matter here.
    std::sort(picked.paths.begin(), picked.paths.end());
    EXPECT_EQ(picked.paths, (std::vector<std::string>{folder / "a", folder / "sub"}));
    EXPECT_TRUE(picked.removeSources);
    RemoveFolderTree(folder, reason);
}

TEST(FilePicker, SelectsTheHiddenFilesOfASiteToo) {
    std::error_code reason;
    const std::filesystem::path folder = CreateTempWorkFolder("stage", reason);
    std::ofstream(folder / ".htaccess") << "Options -Indexes";
    std::ofstream(folder / "index.html") << "welcome";
    WhenDialogOpens([&](QWidget* dialog) {
        auto* list = dialog->findChild<QTreeView*>("treeView");
        // Two rows mean that the name with the leading dot is listed as well; selecting all then
        // has to return both.
        EXPECT_TRUE(WaitFor([list] { return list->model()->rowCount(list->rootIndex()) == 2; }));
        list->selectAll();
        Press(dialog, PickerControl::Take);
    });
    EXPECT_EQ(PickFilesAndFolders(nullptr, "", folder, PickFor::Upload).paths.size(), 2u);
    RemoveFolderTree(folder, reason);
}

TEST(FilePicker, BeginsWhereTheProgramWasStarted) {
    // Remembered first, because the current folder belongs to the whole process and is restored
    // below for the tests that follow.
    const std::filesystem::path started = std::filesystem::current_path();
    LeaveStartFolder();
    WhenDialogOpens([&](QWidget* dialog) {
        EXPECT_EQ(static_cast<QFileDialog*>(dialog)->directory().path().toStdString(), started);
        Press(dialog, PickerControl::Cancel);
    });
    PickFilesAndFolders(nullptr, "", "", PickFor::Archive);
    std::filesystem::current_path(started);
}

TEST(DateFormat, IsStoredAsTypedWhenItFitsFileNames) {
    WhenDialogOpens([](QWidget* dialog) {
        auto* pattern = Control<QLineEdit>(dialog, DateFormatControl::Pattern);
        pattern->setText("what?");
        // Answers the refusal of "what?". The dialog must still be open afterwards, so the second
        // pattern can be typed into the same field.
        WhenDialogOpens([](QWidget* box) { Press(box, Button::Ok); });
        Press(dialog, DateFormatControl::Close);
        EXPECT_TRUE(dialog->isVisible());
        pattern->setText("yyyy/MM/dd");
        Press(dialog, DateFormatControl::Close);
    });
    EXPECT_TRUE(DateFormatDlgProc(nullptr));
    // Slashes are accepted and stored unchanged, not replaced by something a file name could hold.
    EXPECT_EQ(GetProfileString({"Option", "DayForm2"}), "yyyy/MM/dd");
    DeleteProfileValue({"Option", "DayForm2"});
}
