/*
 * Tries the folder search and the list below a field on real folders in the temporary directory.
 * The fixture builds the same small tree for each test and removes it afterwards. Its type() sets
 * the text and emits textEdited(), because setText() alone starts no search. The answer comes
 * later, so tests wait with WaitFor() until the list is open before they send keys or clicks;
 * closing is checked at once.
 */
#include "app/widgets/incremental_list.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QDropEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QListView>
#include <QMimeData>
#include <QMouseEvent>
#include <QWindow>
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "app/core/file_urls.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/text.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

namespace {

class FolderCandidates : public testing::Test {
protected:
    FolderCandidates() {
        // What an interrupted run has left behind, such as a file among the folders, would change
        // the results.
        fs::remove_all(folder);
        for (const char* name : {"Out 10", "out 2", "other", ".hidden"}) fs::create_directories(folder / name);
        fs::create_directories(folder / "out 2/inner");
    }
    ~FolderCandidates() override { fs::remove_all(folder); }

    static void type(QLineEdit& field, const std::string& text) {
        field.setText(ToQString(text));
        emit field.textEdited(field.text());
    }

    // Must stay declared before base, which is made from it; members are initialized in this
    // order.
    const fs::path folder = fs::temp_directory_path() / "candidates";
    const std::string base = folder.string() + "/";
};

}  // namespace

TEST_F(FolderCandidates, AreTheFoldersThatBeginAlike) {
    using Paths = std::vector<std::string>;
    // Capitals typed find small letters too, and 2 stands before 10, as an order by characters
    // would not have it.
    EXPECT_EQ(FindFolderCandidates(base + "OUT"), (Paths{base + "out 2", base + "Out 10"}));
    // With nothing behind the slash all folders are listed, except the hidden one and what lies
    // deeper, like "inner".
    EXPECT_EQ(FindFolderCandidates(base), (Paths{base + "other", base + "out 2", base + "Out 10"}));
    EXPECT_EQ(FindFolderCandidates(base + ".h"), Paths{base + ".hidden"});
    EXPECT_EQ(FindFolderCandidates(base + "none/"), Paths());
    // A relative path has no folder to search in, so nothing is found.
    EXPECT_EQ(FindFolderCandidates("out"), Paths());
}

TEST_F(FolderCandidates, TypedFoldersBecomeAbsolute) {
    const std::string home = UserFolder(UserPlace::Home);
    EXPECT_EQ(TypedFolder("~/x//y/"), home + "/x/y");
    EXPECT_EQ(TypedFolder("~"), home);
    EXPECT_EQ(TypedFolder("sub", "/data"), "/data/sub");
    EXPECT_EQ(TypedFolder("sub"), "sub");
    // Doubled slashes shrink to one, and the root keeps that one.
    EXPECT_EQ(TypedFolder("//"), "/");
    EXPECT_EQ(TypedFolder("file:///data/my%20files/", "/home"), "/data/my files");
    EXPECT_EQ(TypedFolder("file://localhost/data/my%20files/", "/home"), "/data/my files") << "by its address";
}

TEST_F(FolderCandidates, ADroppedFolderIsTakenAndNotItsAddress) {
    QLineEdit field("/somewhere/else");
    const CMyIncSerchListBox list(&field);
    const auto drop = [&](const fs::path& path) {
        QMimeData data;
        data.setUrls({FileUrl(path)});
        // File managers may send text along with the URLs, and a field by itself would insert it.
        data.setText("file://" + ToQString(path));
        QDragEnterEvent enter({5, 5}, Qt::CopyAction | Qt::MoveAction, &data, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(&field, &enter);
        // Both actions are offered, so the check below shows that the filter chose to copy.
        QDropEvent event({5, 5}, Qt::CopyAction | Qt::MoveAction, &data, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(&field, &event);
        EXPECT_EQ(event.dropAction(), Qt::CopyAction) << "or the file manager would take it away";
    };
    drop(folder / "out 2");
    EXPECT_EQ(FromQString(field.text()), base + "out 2/");
    std::ofstream(folder / "file");
    drop(folder / "file");
    // The file was refused: the field still holds the folder from the first drop.
    EXPECT_EQ(FromQString(field.text()), base + "out 2/");
    std::error_code reason;
    // A work folder of the same kind, "opened", that the drop filter looks for.
    const fs::path lent = CreateTempWorkFolder("opened", reason) / "item1/folder of an archive";
    fs::create_directories(lent);
    drop(lent);
    EXPECT_EQ(FromQString(field.text()), base + "out 2/") << "the copy goes, and with it what is extracted there";
    // Two levels up from the dropped folder, past "item1", is the work folder itself.
    fs::remove_all(lent.parent_path().parent_path());
}

TEST_F(FolderCandidates, AreChosenByKeys) {
    QComboBox box;  // which has the keyboard in place of its field
    box.setEditable(true);
    // The combo box would otherwise complete the text by its own means and disturb what is
    // checked.
    box.setCompleter(nullptr);
    QLineEdit& field = *box.lineEdit();
    CMyIncSerchListBox list(&field);
    int entered = 0;
    // Counts each Enter that gets through to the field.
    QObject::connect(&field, &QLineEdit::returnPressed, [&] { ++entered; });
    box.show();
    type(field, base + "o");
    ASSERT_TRUE(WaitFor([&] { return list.isOpen(); }));
    // No row is current yet, so Tab goes to the first one, "other".
    PressKey(&box, Qt::Key_Tab);
    EXPECT_EQ(FromQString(field.text()), base + "other");
    PressKey(&box, Qt::Key_Up);
    EXPECT_EQ(FromQString(field.text()), base + "Out 10") << "round the end";
    // Page Up returns to row 0 and Down goes on to row 1, "out 2", which Enter then takes.
    PressKey(&box, Qt::Key_PageUp);
    PressKey(&box, Qt::Key_Down);
    PressKey(&box, Qt::Key_Return);
    EXPECT_EQ(FromQString(field.text()), base + "out 2");
    EXPECT_FALSE(list.isOpen());
    EXPECT_EQ(entered, 0) << "Enter belonged to the list";

    // Holds only "inner", a folder other than the typed one, so the list opens with a single row.
    type(field, base + "out 2/");
    ASSERT_TRUE(WaitFor([&] { return list.isOpen(); }));
    QKeyEvent offer(QEvent::ShortcutOverride, Qt::Key_Escape, Qt::NoModifier);
    // Events begin as accepted; only after ignore() does the check prove that the filter accepted
    // this one.
    offer.ignore();
    QApplication::sendEvent(&box, &offer);
    EXPECT_TRUE(offer.isAccepted()) << "no shortcut of the window";
    PressKey(&box, Qt::Key_Escape);
    EXPECT_FALSE(list.isOpen());
    EXPECT_EQ(FromQString(field.text()), base + "out 2/");

    type(field, base + "o");
    ASSERT_TRUE(WaitFor([&] { return list.isOpen(); }));
    QKeyEvent leave(QEvent::ShortcutOverride, Qt::Key_F, Qt::AltModifier);
    leave.ignore();
    QApplication::sendEvent(&box, &leave);
    EXPECT_FALSE(leave.isAccepted()) << "Alt leads to another control";
    EXPECT_FALSE(list.isOpen());
}

TEST_F(FolderCandidates, TakeTheKeyboardFromNobodyAndGoWithTheirField) {
    QWidget window;
    QLineEdit field(&window), other(&window);
    CMyIncSerchListBox list(&field);
    const auto open = [&] {
        field.setFocus();
        type(field, base + "o");
        return WaitFor([&] { return list.isOpen(); });
    };
    window.show();
    // A widget gets the focus only in an active window.
    QApplication::setActiveWindow(&window);
    ASSERT_TRUE(open());
    EXPECT_FALSE(QApplication::activePopupWidget()) << "an input method would lose its unfinished word";
    EXPECT_TRUE(field.hasFocus());
    // The loss of focus is sent within this call, so the list must be closed without waiting.
    other.setFocus();
    EXPECT_FALSE(list.isOpen());

    ASSERT_TRUE(open());
    QMouseEvent press(QEvent::MouseButtonPress, QPointF(1, 1), window.mapToGlobal(QPointF(1, 1)), Qt::LeftButton,
                      Qt::LeftButton, Qt::NoModifier);
    // The press goes to the window beside the field, which counts as leaving the list.
    QApplication::sendEvent(&window, &press);
    EXPECT_FALSE(list.isOpen());
}

TEST_F(FolderCandidates, AThirdClickSelectsThePathThatIsToBeReplaced) {
    QLineEdit field(ToQString(base));
    const CMyIncSerchListBox list(&field);
    field.show();
    // The order in which Qt reports three quick clicks: the second arrives as a double click, the
    // third as a press again.
    for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonDblClick, QEvent::MouseButtonPress}) {
        QMouseEvent click(type, QPointF(9, 9), field.mapToGlobal(QPointF(9, 9)), Qt::LeftButton, Qt::LeftButton,
                          Qt::NoModifier);
        QApplication::sendEvent(&field, &click);
    }
    EXPECT_EQ(FromQString(field.selectedText()), base);
    // The double click has begun a search, and the third press has cancelled it.
    EXPECT_FALSE(list.isOpen());
}

TEST_F(FolderCandidates, AreOpenToTheMouseInADialog) {
    QDialog dialog;
    QLineEdit field(&dialog);
    const CMyIncSerchListBox list(&field);
    // open() makes the dialog modal, which keeps the mouse from windows that do not belong to it.
    dialog.open();
    type(field, base + "o");
    ASSERT_TRUE(WaitFor([&] { return list.isOpen(); }));
    // The list is the window with the tool tip type, which its constructor sets.
    const auto isSuggestions = [](const QWindow* window) { return window->type() == Qt::ToolTip; };
    const QWindowList windows = QGuiApplication::topLevelWindows();
    const auto suggestions = std::ranges::find_if(windows, isSuggestions);
    ASSERT_NE(suggestions, windows.end());
    EXPECT_EQ((*suggestions)->transientParent(), dialog.windowHandle()) << "what is not the dialog's gets no mouse";
}
