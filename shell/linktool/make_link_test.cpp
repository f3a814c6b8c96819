/*
 * Runs the link command through MakeLinkMain and checks its exit code together with what then lies
 * on the disk. The fixture gives a test one file in one folder and an empty second folder for the
 * links. A handler for a box or dialog is registered before the call that opens it, so that it is
 * waiting when the window appears.
 */
#include "shell/linktool/make_link.h"

#include <QLineEdit>
#include <QTextEdit>

#include "common/files/wide_text.h"
#include "common/look/message_box.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"
#include "shell/dialogs/name_dialogs.h"

namespace fs = std::filesystem;

namespace {

class Symtie : public FolderTest {
protected:
    Symtie() {
        write(file, "text");
        fs::create_directory(to);
    }
    static void expectBox(const QString& words) {
        WhenDialogOpens([words](QWidget* box) {
            EXPECT_TRUE(box->findChild<QTextEdit*>()->toPlainText().contains(words)) << words.toStdString();
            Press(box, Button::Ok);
        });
    }
    const fs::path file = folder / "from/a.txt", to = folder / "to";
};

TEST_F(Symtie, MakesOneLinkOfTheKindAskedFor) {
    EXPECT_EQ(MakeLinkMain({"/point:1:2", to / "soft", file}), 0);
    EXPECT_EQ(fs::read_symlink(to / "soft"), file);
    // The first switch wins, in small letters too: a hard link raises the file's link count from 1
    // to 2.
    EXPECT_EQ(MakeLinkMain({"/h", "/J", to / "hard", file}), 0);
    EXPECT_EQ(fs::hard_link_count(file), 2u);
    EXPECT_EQ(MakeLinkMain({"/J", to / "folder", file.parent_path()}), 0);
    expectBox("フォルダ以外");
    EXPECT_EQ(MakeLinkMain({"/J", to / "refused", file}), 1);
    EXPECT_FALSE(IsThere(to / "refused"));
    EXPECT_EQ(MakeLinkMain({"--help"}), 0);
    EXPECT_EQ(MakeLinkMain({}), 2);
}

TEST_F(Symtie, AsksForAnotherNameWhenOneIsTaken) {
    // The first OK leaves the taken name as it was, so the dialog must stay open until b.txt is
    // entered.
    WhenDialogOpens([](QWidget* dialog) {
        Press(dialog, Button::Ok);
        EXPECT_TRUE(dialog->isVisible());
        Control<QLineEdit>(dialog, nameField)->setText("b.txt");
        Press(dialog, Button::Ok);
    });
    EXPECT_EQ(MakeLinkMain({file, file}), 0);
    EXPECT_EQ(read(folder / "from/b.txt"), "text");
    EXPECT_FALSE(fs::is_symlink(file));
}

TEST_F(Symtie, NoNameInAListLeadsOut) {
    const std::string from = file.parent_path();
    // The first line must become to/from, without the "\*.*". The third then tries to pass through
    // that new link into the real folder and must be refused. In the last, "../up" is a target,
    // not a name, and is kept as written.
    const std::string lines =
        '"' + from + "\\*.*\"\r\n\"../up\" " + from + "\n\"from/through\" /etc\n\"in/last\" ../up\n";
    write(folder / "list", WideTextToBytes(ToWideText(lines, "")));
    expectBox("through");
    EXPECT_EQ(MakeLinkMain({"/D", to, '@' + (folder / "list").native()}), 1);
    EXPECT_EQ(fs::read_symlink(to / "from"), from);
    EXPECT_FALSE(IsThere(folder / "up"));
    EXPECT_FALSE(IsThere(folder / "from/through"));
    EXPECT_EQ(fs::read_symlink(to / "in/last"), "../up");
}

}  // namespace
