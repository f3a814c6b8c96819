/*
 * Runs the extraction dialog and its folder tree against real folders below the temporary
 * directory. The tests find controls by number, press them or emit their signals, then compare the
 * field, the resulting plan, the history and the disk. ScriptedUser answers the boxes and name
 * dialogs that would otherwise wait for a person. The tree learns of folders through lookups that
 * answer later, so what depends on it is awaited with WaitFor instead of being checked at once.
 */
#include "app/dialogs/extract_dialog.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <filesystem>
#include <functional>

#include "app/core/scripted_user.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/extract_folder_tree.h"
#include "common/archives/probe.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

namespace {

// Gives each test a fresh folder holding only `sub`, an empty folder history and a plan that wants
// a folder per archive. The archive exists as a path only; no such file is made, since the dialog
// extracts nothing.
class ExtractDialog : public testing::Test {
protected:
    ExtractDialog() {
        // An earlier run that was broken off may have left its folders behind.
        fs::remove_all(folder);
        fs::create_directories(folder / "sub");
        archive.path = folder / "data_01.tar.gz";
        archive.type = ArchiveTypeCode::Tar;
        plan.folder = folder;
        plan.folderPerArchive = true;
        // The dialog loads this history when it opens, and a test compares the whole list, so
        // entries from elsewhere would disturb both.
        WriteHistory({"DirHistory", "File%d"}, {});
    }
    ~ExtractDialog() override { fs::remove_all(folder); }

    static std::string shown(const CMeltDlg& dialog) {
        return FromQString(Control<QComboBox>(&dialog, ExtractControl::Folder)->currentText());
    }
    static void type(const CMeltDlg& dialog, const std::string& text) {
        QLineEdit* field = Control<QComboBox>(&dialog, ExtractControl::Folder)->lineEdit();
        field->setText(ToQString(text));
        // setText alone emits no textEdited; without this line the dialog would not notice the
        // typing.
        emit field->textEdited(field->text());
    }

    // `base` is made from `folder`, so `folder` must be declared first. The slash at the end of
    // `base` is how the field shows a folder.
    const fs::path folder = fs::temp_directory_path() / "extract dialog";
    const std::string base = folder.string() + "/";
    ArcFile archive;
    ExtractPlan plan;
};

}  // namespace

// Follows the name through both boxes: data_01.tar.gz gives data_01, and without its number data.
// The second box keeps its state while it is disabled, so data comes back when the first is
// checked again.
TEST_F(ExtractDialog, TheArchivesFolderComesAndGoes) {
    CMeltDlg dialog(nullptr, CMeltDlg::Everything, archive, plan);
    EXPECT_EQ(shown(dialog), base + "data_01/");
    EXPECT_FALSE(Control<QLabel>(&dialog, ExtractControl::FreeSpace)->text().isEmpty()) << "it would grow when shown";
    Press(&dialog, ExtractControl::WithoutNumber);
    EXPECT_EQ(shown(dialog), base + "data/");
    Press(&dialog, ExtractControl::MakeFolder);
    EXPECT_EQ(shown(dialog), base);
    EXPECT_FALSE(Control(&dialog, ExtractControl::WithoutNumber)->isEnabled());
    Press(&dialog, ExtractControl::MakeFolder);
    EXPECT_EQ(shown(dialog), base + "data/");
    Press(&dialog, Button::Ok);
    EXPECT_EQ(dialog.result(), QDialog::Accepted);
    // The plan keeps the folder without the archive's part; that part is told by folderPerArchive
    // and withoutNumber.
    EXPECT_EQ(dialog.plan().folder, folder);
    EXPECT_TRUE(dialog.plan().folderPerArchive);
    EXPECT_TRUE(dialog.isFolderPerArchiveChosen());
    EXPECT_TRUE(dialog.plan().choices.withoutNumber.value_or(false));
    EXPECT_EQ(ReadHistory({"DirHistory", "File%d"}), std::vector{base}) << "without the archive's own folder";
}

TEST_F(ExtractDialog, ATypedFolderIsTakenAsItIs) {
    CMeltDlg dialog(nullptr, CMeltDlg::Everything, archive, plan);
    ScriptedUser user;
    // Refused are an empty text, blanks, a path with a step upwards, and three Windows forms. Each
    // brings one message, hence the six counted below.
    for (const char* wrong : {"", "  ", "/a/../b", R"(D:\backup)", R"(\\nas\backup)", "D:/backup"}) {
        type(dialog, wrong);
        // A dialog that was never shown would be invisible anyway, and the check after OK would
        // prove nothing.
        dialog.show();
        Press(&dialog, Button::Ok);
        EXPECT_TRUE(dialog.isVisible()) << wrong;
    }
    EXPECT_EQ(user.said.size(), 6u);
    // A relative path begins at the proposed folder, so this becomes base + "sub/new". Typing has
    // also taken back the box for the archive's folder.
    type(dialog, "sub/new");
    Press(&dialog, Button::Ok);
    EXPECT_EQ(dialog.plan().folder, base + "sub/new");
    EXPECT_FALSE(dialog.plan().folderPerArchive);
    EXPECT_FALSE(dialog.isFolderPerArchiveChosen()) << "the next archive gets its own folder again";
    EXPECT_FALSE(fs::exists(folder / "sub/new")) << "the extraction makes it";
}

TEST_F(ExtractDialog, AFolderThatIsThereIsTakenAsTheUsersOwn) {
    fs::create_directory(folder / "data_01");
    CMeltDlg dialog(nullptr, CMeltDlg::Everything, archive, plan);
    // Emitting the signal stands for a choice in the tree. The chosen data_01 is the user's own
    // folder, so checking the box adds a second data_01 below it.
    emit Control<CSpecialBrowseFolder>(&dialog, ExtractControl::Tree)->folderChosen(base + "data_01");
    Press(&dialog, ExtractControl::MakeFolder);
    EXPECT_EQ(shown(dialog), base + "data_01/data_01/");

    WriteProfileInt({"Option", "NfdToNfc"}, 1);
    // The same name in two forms: an e followed by a combining accent, and a single accented
    // letter. With the option on, the folder that exists must keep its spelling, or it would not
    // be found; only the new part below it is composed.
    const std::string decomposed = base + "cafe\u0301", isComposed = "/caf\u00e9";
    fs::create_directory(decomposed);
    type(dialog, decomposed + "/cafe\u0301");
    Press(&dialog, Button::Ok);
    EXPECT_EQ(dialog.plan().folder, decomposed + isComposed);
    DeleteProfileValue({"Option", "NfdToNfc"});
}

TEST_F(ExtractDialog, ProposesWhereTheLastArchiveWent) {
    WriteProfileInt({"Option", "MoveArc"}, 1);
    // Opens a new dialog each time, so what one call stores is what the next one proposes. A null
    // pointer leaves the proposal untouched.
    const auto movedTo = [&](const char* typed) {
        CMeltDlg dialog(nullptr, CMeltDlg::Request, archive, plan);
        if (typed) Control<QComboBox>(&dialog, ExtractControl::MoveTo)->setEditText(typed);
        ScriptedUser user;
        Press(&dialog, Button::Ok);
        return dialog.result() == QDialog::Accepted ? dialog.plan().archiveGoesTo : "refused";
    };
    EXPECT_EQ(movedTo(""), "refused");
    EXPECT_EQ(movedTo(R"(D:\done)"), "refused");
    EXPECT_EQ(movedTo("sub"), base + "sub");
    // Blanks around a pasted path are dropped.
    EXPECT_EQ(movedTo((" " + base + "pasted ").c_str()), base + "pasted");
    EXPECT_EQ(movedTo("sub"), base + "sub");
    EXPECT_EQ(movedTo(nullptr), base + "sub");
    // The visible word for the trash, typed as text, must come out as the ToTrash mark.
    EXPECT_EQ(movedTo("ごみ箱"), ToTrash);
    EXPECT_EQ(movedTo(nullptr), ToTrash);
    DeleteProfileValue({"Option", "MoveArc"});
    DeleteProfileSection("MoveArcDirHist");
}

TEST_F(ExtractDialog, TheTreeFollowsTheDiskAndMakesRenamesAndDeletesFolders) {
    plan.folderPerArchive = false;
    CMeltDlg dialog(nullptr, CMeltDlg::Selection, archive, plan);
    auto* tree = Control<CSpecialBrowseFolder>(&dialog, ExtractControl::Tree);
    // The tree reads its way down level by level, so the proposed folder is not marked at once.
    ASSERT_TRUE(WaitFor([&] { return tree->GetSelectedPath() == folder; }));
    {
        ScriptedUser user({{1, "made\n"}});  // as copied, with its line break
        Press(&dialog, ExtractControl::NewFolder);
    }
    EXPECT_TRUE(fs::is_directory(folder / "made"));
    EXPECT_EQ(shown(dialog), base + "made/");
    ASSERT_TRUE(WaitFor([&] { return tree->GetSelectedPath() == base + "made"; }));
    {
        // Three answers for two presses: a name that is taken, the message about it, then a free
        // name.
        ScriptedUser user({{1, "sub"}, {1}, {1, "renamed"}});  // with the message between them
        Press(&dialog, ExtractControl::RenameFolder);
        EXPECT_TRUE(fs::is_directory(folder / "made")) << "never over another folder";
        Press(&dialog, ExtractControl::RenameFolder);
    }
    EXPECT_TRUE(fs::is_directory(folder / "renamed"));
    ASSERT_TRUE(WaitFor([&] { return tree->GetSelectedPath() == base + "renamed"; }));
    {
        ScriptedUser user({ScriptedUser::Answer{Button::Yes},
                           ScriptedUser::Answer{Button::Yes}});  // and for good where there is no trash
        Press(&dialog, ExtractControl::DeleteFolder);
    }
    EXPECT_FALSE(fs::exists(folder / "renamed"));
    // After the deletion the mark moves to the folder above.
    ASSERT_TRUE(WaitFor([&] { return tree->GetSelectedPath() == folder; }));

    fs::create_directories(folder / "by another program");
    // Each poll makes and removes a folder, so changes keep coming. If each change put the reload
    // off again, the folder made by the other program would not appear in time.
    EXPECT_TRUE(WaitFor([&] {
        fs::create_directory(folder / "restless");
        fs::remove(folder / "restless");
        return !tree->findItems("by another program", Qt::MatchExactly | Qt::MatchRecursive).isEmpty();
    }));
}

TEST_F(ExtractDialog, OkMeansTheMarkedFolderAlsoWhileTheArrowKeyIsDown) {
    plan.folderPerArchive = false;
    const auto destinationAfter = [&](const std::function<void(CMeltDlg&, CSpecialBrowseFolder&)>& act) {
        CMeltDlg dialog(nullptr, CMeltDlg::Selection, archive, plan);
        std::string accepted;  // before the keys are up
        // The plan is copied at the moment of accepting. Read later, it could hold a choice that
        // came only afterwards.
        QObject::connect(&dialog, &QDialog::accepted, [&] { accepted = dialog.plan().folder; });
        dialog.show();
        auto* tree = Control<CSpecialBrowseFolder>(&dialog, ExtractControl::Tree);
        EXPECT_TRUE(WaitFor([&] { return tree->GetSelectedPath() == folder; }));
        tree->setFocus();
        tree->expandItem(tree->currentItem());
        EXPECT_TRUE(WaitFor([&] { return tree->currentItem()->childCount() == 1; }));
        // Only the press is sent, not the release, so the tree still holds the choice back when
        // `act` runs.
        QKeyEvent down(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
        QApplication::sendEvent(tree, &down);
        EXPECT_EQ(tree->GetSelectedPath(), base + "sub");
        act(dialog, *tree);
        return accepted;
    };
    EXPECT_EQ(destinationAfter([](CMeltDlg&, CSpecialBrowseFolder& tree) { PressKey(&tree, Qt::Key_Return); }),
              base + "sub");
    EXPECT_EQ(destinationAfter([](CMeltDlg& dialog, CSpecialBrowseFolder&) {
                  // Moving the focus makes the tree tell the choice it held back; pressing the
                  // button by code would not move it.
                  Control(&dialog, Button::Ok)->setFocus();  // as a click does
                  Press(&dialog, Button::Ok);
              }),
              base + "sub");
}

// A mark set by code or by the focus is not a choice of the user. If it were told, opening the
// dialog would replace the folder in the field.
TEST_F(ExtractDialog, TheTreeChoosesNothingWhenItOnlyGetsTheFocus) {
    CSpecialBrowseFolder tree;
    std::string chosen;
    QObject::connect(&tree, &CSpecialBrowseFolder::folderChosen, [&](const std::string& path) { chosen = path; });
    tree.SelectPath(folder);
    tree.show();
    tree.setFocus();
    EXPECT_TRUE(WaitFor([&] { return tree.hasFocus(); }));
    EXPECT_TRUE(WaitFor([&] { return tree.GetSelectedPath() == folder; }));
    EXPECT_EQ(chosen, "");
}
