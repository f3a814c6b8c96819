/*
 * Checks how a typed 7-Zip command is split, stripped of its password and tidied, then runs real
 * `7z` processes through the dialog and through RunSevenZip. The steps of the second test build on
 * each other: the archive that the dialog makes is unpacked twice over a changed file, first
 * without consent and then with it.
 */
#include "app/tools/command/command_dialog.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QWindow>

#include "app/core/scripted_user.h"
#include "app/tools/command/command_line.h"
#include "app/tools/command/run_seven_zip.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"

using CommandDialog = FolderTest;
using Words = std::vector<std::string>;

TEST_F(CommandDialog, NamesStayOneArgumentAndPasswordsAreNone) {
    const std::string odd = folder / "a\" -o/x \"b\"";
    write(odd, "text");
    EXPECT_EQ(ParseCommand(CommandForFiles({odd, folder})).arguments,
              (Words{"h", "-scsUTF-16BE", "-sccUTF-8", "-scrcSHA256", odd, folder / ""}));

    // The quoted blank belongs to the password, and `-pfile` behind `--` is a file name, so it
    // stays an argument.
    const SevenZipCall adding = ParseCommand("a -p\"my secret\" x.7z -- -pfile");
    EXPECT_EQ(adding.arguments, (Words{"a", "-p", "x.7z", "--", "-pfile"}));
    EXPECT_EQ(adding.password, "my secret");
    // Reading drops the switch altogether where writing keeps a bare `-p`, and the capital letter
    // counts as well.
    EXPECT_EQ(ParseCommand("x -Psecret x.7z").arguments, (Words{"x", "x.7z"}));
    EXPECT_EQ(WithoutPassword("a \"-pmy secret\" \"x y.7z\""), "a -p \"x y.7z\"");
    EXPECT_EQ(TidyCommand("  l x.7z.. "), "l x.7z");
    EXPECT_EQ(TidyCommand("a x.7z .."), "a x.7z ..");
}

TEST_F(CommandDialog, RunsWithAPasswordAndRemembersWithoutIt) {
    write(folder / "a.txt", "text");
    WriteProfileInt({"Option", "CmdDlgShowLog"}, 0);
    WriteProfileInt({"Option", "CmdDlgClose"}, 1);
    WhenDialogOpens([](QWidget* dialog) {
        dialog->findChild<QComboBox*>()->setEditText("a -psecret -mhe x.7z a.txt");
        Press(dialog, Button::Ok);
    });
    EXPECT_TRUE(ShowCommandDialog(nullptr, {}, folder));
    EXPECT_EQ(ReadHistory({"CommandHistory", "%d"}), Words{"a -p -mhe x.7z a.txt"});
    // Listing with a wrong password must fail too, which it does because `-mhe` also encrypts the
    // names.
    const std::string test = "cd '" + folder.string() + "' && 7z t -psecret x.7z >out && ! 7z l -pother x.7z >out 2>&1";
    ASSERT_EQ(std::system(test.c_str()), 0);

    write(folder / "a.txt", "changed");
    const int usual = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(1'000'000);
    WhenDialogOpens([](QWidget* question) {
        PressKey(question->windowHandle(), Qt::Key_Return);
        EXPECT_TRUE(question->isVisible()) << "the Enter that has started the command answers nothing";
        question->close();
    });
    RunSevenZip(nullptr, "x -psecret x.7z", folder, false);
    // The interval belongs to the whole application, so it is put back before the second question,
    // which has to take its button at once.
    QApplication::setDoubleClickInterval(usual);
    EXPECT_EQ(read(folder / "a.txt"), "changed");
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    RunSevenZip(nullptr, "x -psecret x.7z", folder, false);
    EXPECT_EQ(read(folder / "a.txt"), "text") << "the question about overwriting reaches the user";
}
