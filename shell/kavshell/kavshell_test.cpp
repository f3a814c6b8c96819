/*
 * Runs the built kavshell in a home of its own and looks at the files, exit codes and messages
 * that result. The started programs may still be working when kavshell returns, so results on disk
 * are polled with eventually. The last test opens the folder name dialog within this process and
 * plays the user.
 */
#include <QLineEdit>

#include "common/look/message_box.h"
#include "common/testing/window_tests.h"
#include "installer/testing/home_test.h"
#include "shell/dialogs/name_dialogs.h"

namespace fs = std::filesystem;

namespace {

class Kavshell : public HomeTest {
protected:
    ConsoleResult kavshell(const std::string& arguments) const {
        return shell("'" KAVORO_BIN "/kavshell' " + arguments);
    }
};

TEST_F(Kavshell, DropsAndFixedCommandsDoTheirWork) {
    write(home / "a.txt", "first");
    write(home / "b.txt", "second");
    EXPECT_EQ(kavshell("command C -- a.txt").exitCode, 0);
    ASSERT_TRUE(eventually([&] { return shell("find . -name a.zip | grep -q .").exitCode == 0; }));
    shell("mkdir in; zip -q in/c.zip a.txt; cp in/c.zip in/d.zip");
    EXPECT_EQ(kavshell("drop in/c.zip b.txt").exitCode, 0);
    // unzip -p prints the members one after the other, so "firstsecond" shows that b.txt was added
    // and a.txt kept.
    EXPECT_TRUE(eventually([&] { return shell("unzip -p in/c.zip").output == "firstsecond"; }));
    // b.txt is no archive and stands between two that are; d.zip must be extracted all the same.
    EXPECT_EQ(kavshell("command extract-each-into-folders -- in/c.zip b.txt in/d.zip").exitCode, 0);
    EXPECT_TRUE(eventually([&] { return read(home / "in/c/b.txt") + read(home / "in/d/a.txt") == "secondfirst"; }));
    EXPECT_EQ(kavshell("command link --folder=\"$PWD/in\" -- a.txt b.txt").exitCode, 0);
    EXPECT_TRUE(eventually([&] { return read(home / "in/a.txt") + read(home / "in/b.txt") == "firstsecond"; }));
}

TEST_F(Kavshell, TellsWhyNothingStarts) {
    const std::pair<std::string, std::string> cases[] = {
        {"drop .KavoroDivision a b", "複数のファイルを指定して分割する事はできません。"},
        {"drop a.tar b", "ドロップで追加できません"},
        {"command extract-each -- gone.zip", "一覧を作成できませんでした"},
        {"command T --", "選択してください"},
        {"command X -- a", "使い方"},
    };
    for (const auto& [arguments, words] : cases) {
        const ConsoleResult result = kavshell(arguments);
        EXPECT_NE(result.exitCode, 0) << arguments;
        EXPECT_NE(result.output.find(words), std::string::npos) << arguments << ": " << result.output;
    }
    EXPECT_EQ(kavshell("--help").exitCode, 0);
    // The copied kavshell finds /bin/true beside it under the name kavoro. That program ends with
    // success but reports no version, and kavshell must say so.
    const std::string withoutVersion =
        "cp '" KAVORO_BIN "/kavshell' /bin/true .; mv true kavoro; ./kavshell command test -- a";
    EXPECT_NE(shell(withoutVersion).output.find("Ver.6.07"), std::string::npos);
}

TEST_F(Kavshell, AFolderNameIsAskedForUntilItIsOne) {
    // The handler is set up before the call at the end, because AskNewFolderName blocks until the
    // dialog closes.
    WhenDialogOpens([](QWidget* dialog) {
        auto* field = Control<QLineEdit>(dialog, nameField);
        // The single blank comes last because it counts as an empty name and brings the proposal
        // back, which is checked after the loop.
        for (const char* refused : {"..", "a/b", " "}) {
            field->setText(refused);
            WhenDialogOpens([](QWidget* box) { Press(box, Button::Ok); });
            Press(dialog, Button::Ok);
            EXPECT_TRUE(dialog->isVisible()) << refused;
        }
        EXPECT_EQ(field->text(), "proposed");
        // The field drops the line break and the dialog the last blank, which leaves "what?".
        field->setText("what? \n");
        Press(dialog, Button::Ok);
    });
    EXPECT_EQ(AskNewFolderName(folder, "proposed"), "what?");
}

}  // namespace
