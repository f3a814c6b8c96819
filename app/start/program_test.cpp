// Starts the program as users do, with and without a display.

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDialog>
#include <QDropEvent>
#include <QMimeData>
#include <QThreadPool>
#include <QUrl>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <thread>

#include "app/core/application.h"
#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/frame/main_frame.h"
#include "app/operations/extract_command.h"
#include "app/operations/moved_copies.h"
#include "app/operations/release_tab.h"
#include "app/operations/work_copies.h"
#include "app/security/arc_passwords.h"
#include "app/start/program.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/base/places.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/testing/eventually.h"

namespace fs = std::filesystem;

namespace {

// Each test gets a folder with a small tree, an archive of it and a file that only claims to be an
// archive, and works from there. Some tests start the built program as a child process and judge
// its exit code and output. Others let Program run in this process, where zero timers and scripted
// answers act as the user, and the last two drive the main window without Program. The path is
// fixed, so tests that share a temporary directory share what lies in it.
class ProgramStart : public testing::Test {
protected:
    void SetUp() override {
        // Child processes inherit this environment, so a test that wants a display has to put one
        // into the options of its call.
        unsetenv("DISPLAY");
        unsetenv("WAYLAND_DISPLAY");
        // Two files in all, one of them in a folder with a Japanese name. The counts that the
        // program prints, such as "2 " for everything and "1 " for a part, come from here.
        fs::create_directories(folder / "in/資料");
        std::ofstream(folder / "in/資料/読んで.txt") << "hello";
        std::ofstream(folder / "in/top.txt") << std::string(50000, 'x');
        // Packing from within the folder keeps "in/" out of the entry names: they are top.txt and
        // 資料/読んで.txt, which later tests look up.
        const std::string make = "cd '" + (folder / "in").string() + "' && zip -qr ../sample.zip .";
        ASSERT_EQ(std::system(make.c_str()), 0);
        std::ofstream(folder / "broken.zip") << "no archive at all";
        // Relative names such as sample.zip then also work for a Program that runs in this
        // process, and for std::system.
        fs::current_path(folder);
    }

    const fs::path folder = fs::temp_directory_path() / "start";
};

}  // namespace

// The cases run in their order and build on each other's files. The second one fails because the
// first has filled "out", made.7z is packed before it is tested, and "-e flat" needs the folder
// that "/n flat" has made. A case put in between or moved can change the result of later ones.
TEST_F(ProgramStart, WorksWithoutADisplayAndTellsByItsExitCode) {
    const struct {
        std::vector<std::string> arguments;
        // In this table 2 goes with a call that makes no sense as it was typed, such as a missing
        // folder or an unknown option, and 1 with work that failed or cannot be done here.
        int exitCode;
        const char* said;  // a part of what it prints
    } cases[] = {
        {{"-x", "sample.zip", "out"}, 0, "2 "},
        {{"-x", "sample.zip", "out"}, 1, "top.txt"},  // everything is there already
        {{"-x", "sample.zip", "one", "資料"}, 0, "1 "},
        {{"-x", "sample.zip", "some", "./top.*"}, 0, "1 "},  // as tar shows such names
        {{"-x", "sample.zip", "folder", "*料"}, 0, "1 "},    // with what is in it
        {{"-x", "sample.zip", "none", "missing"}, 1, "missing"},
        {{"-x", "sample.zip"}, 2, "-x"},
        {{"-x", "nowhere.zip", "out"}, 1, "nowhere.zip"},
        {{"-x", "broken.zip", "out"}, 1, "broken.zip"},
        {{"-t", "sample.zip"}, 0, "sample.zip"},
        {{"-clp", "sample.zip"}, 0, "top.txt"},
        {{"-a", "made.7z", "in/資料", "in/top.txt"}, 0, "2 "},
        {{"-t", "made.7z", "sample.zip"}, 0, "sample.zip"},
        {{"/t", "made.7z", "broken.zip"}, 1, "broken.zip"},
        {{"-t", "-a", "made.7z", "sample.zip"}, 0, "sample.zip"},
        {{"-FF", "made.7z"}, 1, "CAB"},
        {{"-FF", "broken.zip"}, 1, "broken.zip"},
        {{"-M", "/to:", "sample.zip"}, 2, "/to:"},
        {{"/weh", "here", "sample.zip"}, 0, "here/sample"},
        {{"-weh", "here", "sample.zip"}, 1, "top.txt"},
        {{"-weh", "/n", "flat", "sample.zip"}, 0, ""},
        {{"-weh", "/n", "flat"}, 2, "-weh"},
        {{"-e", "flat", "nowhere.zip"}, 1, "nowhere.zip"},
        {{"-e", "new", "sample.zip"}, 0, ""},
        {{"-e", "nowhere.zip", "sample.zip"}, 1, "nowhere.zip"},
        {{"-a", "made.unknown", "in"}, 1, ".zip"},
        {{"-a", "made.7z", "missing"}, 1, "missing"},
        {{"-a", "/ct", "in/top.txt"}, 1, "/ct"},  // the dialog
        {{"-c-", "/A:2", "each", "in/資料", "in/top.txt"}, 0, "top.zip"},
        {{"-c-", "/A:17", "each", "in/top.txt"}, 2, "/A:"},
        {{"/div", "sample.zip"}, 1, "ディスプレイ"},
        {{"-div", "in"}, 1, "フォルダを指定して"},
        {{"-div", "nowhere.zip"}, 1, "nowhere.zip"},
        {{"-div", "sample.zip", "broken.zip"}, 2, "複数"},
        {{"-c", "sample.zip"}, 1, "ディスプレイ"},
        {{"/sign", "sample.zip"}, 1, "署名"},
        {{"--what"}, 2, "--what"},
        {{"--help"}, 0, "-x"},
        {{"-weh", "--help"}, 0, "/n"},
        {{"/SELECT", "sample.zip"}, 2, "/select"},
        {{"/cn"}, 1, "-c:"},
        {{"--version"}, 0, "Kavoro"},
        {{"sample.zip"}, 1, "-x"},
        {{}, 1, "-x"},
    };
    for (const auto& one : cases) {
        std::vector<std::string> call = {GetProgramFolder() / "kavoro"};
        call.insert(call.end(), one.arguments.begin(), one.arguments.end());
        std::string said;
        std::error_code trouble;
        ConsoleOptions options{.folder = folder};
        // Output comes in pieces, and a searched text may be split between two of them, so they
        // are joined before the search.
        options.output = [&](std::string_view text) { said += text; };
        const ConsoleResult result = RunConsoleTool(call, options, trouble);
        // An expectation, not an assertion: one wrong case is reported with its arguments, and the
        // others still run.
        EXPECT_EQ(result.exitCode, one.exitCode) << testing::PrintToString(one.arguments) << said;
        EXPECT_NE(said.find(one.said), std::string::npos) << testing::PrintToString(one.arguments) << said;
    }
    EXPECT_EQ(fs::file_size(folder / "out/top.txt"), 50000u);
    EXPECT_TRUE(fs::exists(folder / "one/資料/読んで.txt"));
    // Only 資料 was asked for in that call, so top.txt must have stayed in the archive.
    EXPECT_FALSE(fs::exists(folder / "one/top.txt"));
    // With -c- each argument gets an archive of its own, named after it: in/資料 becomes each/資料.zip
    // and in/top.txt becomes each/top.zip.
    EXPECT_TRUE(fs::exists(folder / "each/資料.zip"));
    // Here the files lie in a folder named after the archive, while /n in the later call puts them
    // straight into "flat".
    EXPECT_TRUE(fs::exists(folder / "here/sample/top.txt"));
    EXPECT_TRUE(fs::exists(folder / "flat/top.txt"));
    EXPECT_TRUE(fs::exists(folder / "new/top.txt"));

    // With a limit of 0 the first byte written to a file raises SIGXFSZ, which by default kills
    // the process. An exit code of 1 shows that the program has outlived it and reported a failed
    // write. The limit holds for this shell and its children, not for the tests.
    const std::string overLimit = "ulimit -f 0; '" + (GetProgramFolder() / "kavoro").string() + "' -a large.zip in";
    std::error_code trouble;
    const ConsoleResult limited = RunConsoleTool({"sh", "-c", overLimit}, {.folder = folder}, trouble);
    EXPECT_EQ(limited.exitCode, 1) << "no signal ends it";
    EXPECT_FALSE(fs::exists(folder / "large.zip"));
}

// As when its window was open during an update. Else it calls each archive damaged.
TEST_F(ProgramStart, AnEngineOfAnotherBuildIsNamed) {
    // The program is copied into a folder of its own so that it meets the engine built below
    // instead of the real one beside the original.
    fs::create_directory(folder / "bin");
    fs::copy_file(GetProgramFolder() / "kavoro", folder / "bin/kavoro", fs::copy_options::overwrite_existing);
    std::ofstream engine(folder / "engine.c");
    engine << "int ZelborGetVersion(void) { return 999; }\n";
    // The other functions exist but do nothing. Without them a missing symbol could be what the
    // program stumbles over, and not the version 999.
    for (const char* name : {"RunArcCommand", "ListArcEntries", "ReadArcContents", "ForgetArchive", "CheckArchive",
                             "IsArcEncrypted", "GetErrType"})
        engine << "int " << name << "(void) { return -1; }\n";
    // Closing writes out what is still buffered; the compiler would otherwise read an incomplete
    // source.
    engine.close();
    std::error_code trouble;
    const ConsoleOptions here{.folder = folder};
    ASSERT_EQ(RunConsoleTool({"cc", "-shared", "-fPIC", "-o", "bin/zelbor.so", "engine.c"}, here, trouble).exitCode, 0);
    const ConsoleResult result = RunConsoleTool({folder / "bin/kavoro", "-t", "sample.zip"}, here, trouble);
    EXPECT_EQ(result.exitCode, 1);
    // The name of the library has to appear, because an exit code of 1 alone would also fit a
    // damaged archive.
    EXPECT_NE(result.output.find("zelbor.so"), std::string::npos) << result.output;
}

// They may be what keeps private files out of the archive.
TEST_F(ProgramStart, AScriptPacksNothingWithoutTheSettingsThatItHasChosen) {
    const std::string kavoro = GetProgramFolder() / "kavoro";
    const auto run = [&](const fs::path& settings, std::vector<std::string> call) {
        // An empty bounding set takes from root, at the next exec, the capability to pass over
        // file permissions. The closed folders below then stop root like anybody else.
        const std::string anyUser[] = {"setpriv", "--bounding-set=-all"};  // root may read everything
        if (geteuid() == 0) call.insert(call.begin(), std::begin(anyUser), std::end(anyUser));
        std::error_code trouble;
        return RunConsoleTool(call, {.folder = folder, .environment = {{"XDG_CONFIG_HOME", settings}}}, trouble);
    };
    // Both folders get the same closed settings, yet the expected results differ: the chosen one
    // stops the packing, the .config folder of somebody else does not.
    const fs::path chosen = folder / "choices", ofOther = folder / "other/.config";
    for (const fs::path& settings : {chosen, ofOther}) {
        fs::create_directories(settings / "kavoro");
        std::ofstream(settings / "kavoro/settings.sqlite") << "";
        // Closed only after the file is in it, since an ordinary user could not create the file
        // afterwards.
        fs::permissions(settings / "kavoro", fs::perms::none);
    }
    // First only the inner folder is closed, then the one around it as well. In the second round
    // the program cannot even see whether settings exist, and it must refuse all the same.
    for (const bool isWithinClosed : {false, true}) {
        if (isWithinClosed) fs::permissions(chosen, fs::perms::none);
        const ConsoleResult closed = run(chosen, {kavoro, "-a", "copy.zip", "in"});
        EXPECT_EQ(closed.exitCode, 1);
        EXPECT_NE(closed.output.find(chosen), std::string::npos) << closed.output;
        EXPECT_FALSE(fs::exists(folder / "copy.zip"));
    }
    // The inner folder stays closed. Testing an archive packs nothing, so it works without the
    // settings.
    fs::permissions(chosen, fs::perms::owner_all);
    EXPECT_EQ(run(chosen, {kavoro, "-t", "sample.zip"}).exitCode, 0);
    EXPECT_EQ(run(ofOther, {kavoro, "-a", "copy.zip", "in"}).exitCode, 0) << "some sessions set it, and su keeps it";
    fs::permissions(chosen / "kavoro", fs::perms::owner_all);
    // The same call as the refused one succeeds once the folder is open, which shows that the
    // permissions were the reason.
    EXPECT_EQ(run(chosen, {kavoro, "-a", "copy.zip", "in"}).exitCode, 0);
    // Left closed, the folder could not be emptied by an ordinary user who clears away the
    // temporary files.
    fs::permissions(ofOther / "kavoro", fs::perms::owner_all);
}

TEST_F(ProgramStart, FindsItsLibrariesWhereProcIsNotMounted) {
    std::error_code trouble;
    // This needs a user and a mount namespace of its own, which some systems and containers
    // forbid. The harmless "true" finds out beforehand.
    if (RunConsoleTool({"unshare", "-rm", "true"}, {}, trouble).exitCode != 0) GTEST_SKIP() << "no mounts of our own";
    // The empty tmpfs hides /proc within the new namespace only. With it goes /proc/self/exe, the
    // usual way for a program to learn where it lies.
    const std::string line =
        "mount -t tmpfs none /proc && '" + (GetProgramFolder() / "kavoro").string() + "' -t sample.zip";
    const ConsoleResult result = RunConsoleTool({"unshare", "-rm", "sh", "-c", line}, {.folder = folder}, trouble);
    // The sanitizer's search for leaks fails without /proc, and the exit code with it.
    EXPECT_NE(result.output.find("sample.zip: 正常です。"), std::string::npos) << result.output;
}

TEST_F(ProgramStart, ScriptsMeetNoWindowWhereThereIsADisplay) {
    std::error_code trouble;
    ConsoleOptions options{.folder = folder};
    options.environment = {{"DISPLAY", ":nowhere"}};  // whoever asks for a window there is ended by Qt
    const std::string program = GetProgramFolder() / "kavoro";
    EXPECT_EQ(RunConsoleTool({program, "-x", "sample.zip", "script"}, options, trouble).exitCode, 0);
    // The files are there from the call before. With a window this would be a question about
    // overwriting; in a script it has to be a failure.
    EXPECT_EQ(RunConsoleTool({program, "-x", "sample.zip", "script"}, options, trouble).exitCode, 1) << "nobody asks";
    EXPECT_EQ(RunConsoleTool({program, "-t", "sample.zip"}, options, trouble).exitCode, 0);
    // It begins with the quote that closes the one set before the program's path.
    const std::string nothingToRead = "' -a nightly.zip in < /dev/null";
    // Three signs that nobody is watching: a variable that systemd sets for a timer's unit, a
    // parent process called cron, and output caught by a shell. The copied shell provides the
    // name, and "|| exit 1" keeps it there as the parent, as a shell may replace itself with its
    // last command. The -w passes the exit code through setsid.
    for (const std::string& line :
         {"TRIGGER_UNIT=backup.timer '" + program + nothingToRead + " > log",
          "cp \"$(command -v sh)\" cron; ./cron -c \"setsid -w '" + program + nothingToRead + " > log || exit 1\"",
          "said=$('" + program + nothingToRead + ")"}) {
        // The xcb platform makes Qt really try the display that does not exist, whatever platform
        // the tests themselves run with.
        const std::vector<std::string> shell = {"sh", "-c", "export QT_QPA_PLATFORM=xcb; " + line};
        EXPECT_EQ(RunConsoleTool(shell, options, trouble).exitCode, 0) << line;
    }
    // The display looks like one forwarded by ssh, but nothing answers at it. If the program fails
    // with a code from 1 to 125, xargs ends with 123, so a 0 here means that it has packed.
    const std::string bySsh =
        "export QT_QPA_PLATFORM=xcb DISPLAY=localhost:99.0 SSH_CONNECTION=there; echo in | xargs '" + program +
        "' -a sent.zip";
    EXPECT_EQ(RunConsoleTool({"sh", "-c", bySsh}, options, trouble).exitCode, 0);
    ConsoleOptions inTerminal = options;
    inTerminal.answers = [](std::string_view) { return std::string(); };
    // All three standard streams lead away from the terminal, so they do not show that one is
    // there. The program has to notice its user's terminal in another way.
    const std::string typed = "'" + program + "' -a typed.zip in < /dev/null > typed.log 2>&1";
    const std::string asOtherUser = "./su -c \"setsid -w " + typed + " || exit 1\"";
    // Each line weakens another link to the terminal: with "set -m" the job gets a process group
    // of its own in the background, timeout moves its command into one too, with 0 meaning no time
    // limit, and setsid leaves the session, so that only a parent called su remains. "wait $!"
    // hands on the exit code of the job.
    for (const std::string& line :
         {typed, "set -m; nohup " + typed + " & wait $!", "timeout 0 " + typed,
          "cp \"$(command -v sh)\" su; " + asOtherUser, "set -m; nohup " + asOtherUser + " & wait $!"}) {
        const std::vector<std::string> shell = {"sh", "-c", "export QT_QPA_PLATFORM=xcb; " + line};
        EXPECT_EQ(RunConsoleTool(shell, inTerminal, trouble).exitCode, 0) << line;
    }
    // There a question would stop it, and nothing would ever end it.
    inTerminal.timeLimit = std::chrono::seconds(60);
    // In a background group, reading from the terminal brings SIGTTIN, which stops the process.
    // The password therefore cannot be asked for, and "test" turns the expected 1 into a 0, so
    // that any other result fails.
    const std::string asking = "timeout 0 '" + program + "' -a /P locked.zip in; test $? = 1";
    EXPECT_EQ(RunConsoleTool({"sh", "-c", asking}, inTerminal, trouble).exitCode, 0);
    // The order of the redirections matters: errors go to where the output still leads, and only
    // then does the output move to the file. What is caught are the errors alone.
    const std::string hashes = "unset DISPLAY WAYLAND_DISPLAY; '" + program + "' -crc sample.zip gone 2>&1 >sums";
    EXPECT_TRUE(RunConsoleTool({"sh", "-c", hashes}, options, trouble).output.find("/gone: ") != std::string::npos);
    // Writing to /dev/full fails with "no space left". A list that did not arrive must not count
    // as a success.
    const std::string intoFullDisk = "'" + program + "' -clp sample.zip > /dev/full";
    EXPECT_EQ(RunConsoleTool({"sh", "-c", intoFullDisk}, options, trouble).exitCode, 1);
    // What the file manager starts has a display, and under sudo neither a runtime folder nor a session bus. (With a
    // bus, the leak check now and then meets Qt's thread for it while that ends.)
    options.environment.push_back({"XDG_RUNTIME_DIR", ""});
    options.environment.push_back({"DBUS_SESSION_BUS_ADDRESS", ""});
    // Where the machine is slow a progress dialog comes up, about which Qt's offscreen platform has something to say.
    options.environment.push_back({"QT_LOGGING_RULES", "default.warning=false"});
    // Nothing called top.txt or 資料 lies directly in this folder yet, so there is nothing to ask
    // about and nothing to say.
    const ConsoleResult silent = RunConsoleTool({program, "-e", folder, "sample.zip"}, options, trouble);
    EXPECT_EQ(silent.exitCode, 0);
    EXPECT_EQ(silent.output, "");
}

TEST_F(ProgramStart, ANewPasswordIsTypedTwiceAndControlCBreaksOff) {
    // What RunConsoleTool gives as the exit code when a signal has ended the program.
    constexpr int endedBySignal = -1;
    const struct {
        std::vector<std::string> typed;
        // The character 3 is what Ctrl+C types, two different words are refused, and a password
        // that ends with a space is accepted with a warning.
        int exitCode;
    } cases[] = {{{"\x03"}, endedBySignal}, {{"secret", "secert"}, 1}, {{"secret ", "secret "}, 0}};
    for (const auto& one : cases) {
        size_t asked = 0;
        ConsoleOptions options{.folder = folder, .timeLimit = std::chrono::seconds(60)};
        // It types only at the two kinds of prompt. A question too many makes at() throw instead
        // of typing some word again.
        options.answers = [&](std::string_view said) {
            return said.ends_with("パスワード: ") || said.ends_with("ください: ") ? one.typed.at(asked++) : "";
        };
        std::error_code trouble;
        const ConsoleResult result =
            RunConsoleTool({GetProgramFolder() / "kavoro", "-a", "/P", "locked.zip", "in"}, options, trouble);
        EXPECT_EQ(result.exitCode, one.exitCode) << result.output;
        // The one successful case comes last; before it, an archive found here could only come
        // from a password that was not confirmed.
        EXPECT_EQ(fs::exists(folder / "locked.zip"), one.exitCode == 0);
        // Ctrl+C has to end it at the first question, and the other cases must reach the second.
        EXPECT_EQ(asked, one.typed.size());
        EXPECT_EQ(result.output.find("空白が付いています") != result.output.npos, one.exitCode == 0);
    }
}

// Entries of several archives can have one name.
TEST_F(ProgramStart, TheTerminalTellsOfWhichArchiveItWantsThePassword) {
    // Both archives hold the same entries under different passwords, secret1 and secret2, so the
    // entry name alone does not tell which one is wanted.
    const std::string make = "for n in 1 2; do zip -qrP secret$n $n.zip in; done";
    ASSERT_EQ(std::system(make.c_str()), 0);
    ConsoleOptions options{.folder = folder, .timeLimit = std::chrono::seconds(60)};
    options.answers = [](std::string_view said) {
        const auto asksFor = [&](const char* entry) { return said.find(entry) != said.npos; };
        // The prompt has to name the archive before the entry. Without that no password is typed,
        // and the call cannot succeed.
        return asksFor("'1.zip/in/") ? "secret1" : asksFor("'2.zip/in/") ? "secret2" : "";
    };
    std::error_code trouble;
    const ConsoleResult result =
        RunConsoleTool({GetProgramFolder() / "kavoro", "-weh", "out", "1.zip", "2.zip"}, options, trouble);
    EXPECT_EQ(result.exitCode, 0) << result.output;
}

// Bash goes on when a program answers the signal with an exit code.
TEST_F(ProgramStart, ControlCAlsoEndsTheScriptAroundIt) {
    ConsoleOptions options{.folder = folder, .timeLimit = std::chrono::seconds(60)};
    options.answers = [](std::string_view said) { return said.ends_with("パスワード: ") ? "\x03" : ""; };
    // Whether "next" exists tells whether bash went on after the program.
    const std::string script = "'" + (GetProgramFolder() / "kavoro").string() + "' -a /P locked.zip in; touch next";
    std::error_code trouble;
    RunConsoleTool({"bash", "-c", script}, options, trouble);
    // Bash receives the interrupt too, but waits for its child and dies only if that died of the
    // signal as well.
    EXPECT_EQ(trouble, std::errc::interrupted);
    EXPECT_FALSE(fs::exists(folder / "next"));
    // Somebody else's terminal, on which the key means only who reads there.
    RunConsoleTool({"setsid", "--wait", "bash", "-c", script}, options, trouble);
    // In a session of its own bash is not among the processes that the terminal interrupts, so it
    // goes on with the next command.
    EXPECT_TRUE(fs::exists(folder / "next"));
}

TEST_F(ProgramStart, ASignalEndsItWithoutAQuestion) {
    // The first dialog is the one about broken.zip. The second handler is set only after the
    // signal, so any dialog that it meets is one too many; it leaves the event loop so that the
    // test fails rather than hangs.
    WhenDialogOpens([](QWidget*) {
        raise(SIGTERM);
        WhenDialogOpens([](QWidget* dialog) {
            ADD_FAILURE() << "asks on: " << dialog->windowTitle().toStdString();
            QCoreApplication::exit(0);
        });
    });
    EXPECT_EQ(Program(true).run({"sample.zip", "broken.zip"}), 1);
}

TEST_F(ProgramStart, FailsWithoutTheNewArchiveThatItWasStartedFor) {
    const ScriptedUser user;  // closes the question about the format
    EXPECT_EQ(Program(true).run({"in"}), 1);
    // Only the question itself: whoever has closed it needs no message that there is no archive.
    EXPECT_EQ(user.said.size(), 1u);
}

// What a killed run has left is moved to where nobody would look for it.
TEST_F(ProgramStart, TellsOfRescuedWorkAlsoWhenItsWindowClosesAtOnce) {
    // Laid out like the work folder of a run that ended without cleaning up.
    const fs::path left = UserFolder(UserPlace::Cache) / "work/killed/new-1";
    const fs::path rescued = UserFolder(UserPlace::Data) / "rescued/left.zip";
    const auto tellsOfIt = [](const ScriptedUser& user) {
        return std::ranges::any_of(user.said, [](const QString& text) { return text.contains("rescued/left.zip"); });
    };
    // First the window closes because its question was closed, then, without arguments, because
    // the timer closes it. The message must come through in both cases.
    for (const std::vector<std::string>& arguments : {std::vector<std::string>{"in"}, {}}) {
        fs::create_directories(left);
        fs::copy_file(folder / "sample.zip", left / "left.zip");
        const ScriptedUser user;  // closes the question about the format
        // A zero timer fires when an event loop next turns, which here happens within run().
        if (arguments.empty()) QTimer::singleShot(0, [] { QApplication::closeAllWindows(); });
        Program(true).run(arguments);
        EXPECT_TRUE(tellsOfIt(user));
        // remove() gives true only if the file was there, so this also proves the move. It clears
        // the name for the next round, too.
        EXPECT_TRUE(fs::remove(rescued));
    }
}

TEST_F(ProgramStart, AsksAboutWhatWasSavedSinceTheLastRunWhenItOpensThatArchive) {
    // This document plays the previous run; the Program below is the next one.
    CKAVORODoc last{AskBeforeRelease};
    ASSERT_TRUE(last.openArchive(folder / "sample.zip"));
    const std::string copy = OpenedCopies(last, {last.current().entries->find("top.txt")}).at(0);
    LaidFolder::around(copy).lend();
    // The work folder remembers its archive in file attributes. Where the disk has none, the next
    // run cannot know where the copy belongs.
    if (ArchivePathOf(last.current().workFolder).empty()) GTEST_SKIP() << "this disk keeps no attributes";
    // The copy is edited only after the document has closed and handed it on. An earlier edit
    // would be the old run's to ask about.
    ASSERT_TRUE(last.mayClose());
    HandOnClosedCopies(last);
    std::ofstream(copy) << "edited";

    // One answer more than needed, so that a second question would be answered and counted below
    // instead of blocking.
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    // Closing can be refused while the program is still reading, so it is tried every 10
    // milliseconds until the last window has gone, which stops the timer.
    QTimer closing;
    QObject::connect(&closing, &QTimer::timeout, [] { QApplication::closeAllWindows(); });
    QObject::connect(qApp, &QGuiApplication::lastWindowClosed, &closing, &QTimer::stop);
    QTimer::singleShot(0, [&] {
        // It looks into the archive on the disk, since the answer alone does not show that the
        // edited text has arrived there.
        const std::string look = "unzip -p '" + (folder / "sample.zip").string() + "' top.txt | grep -q edited";
        EXPECT_TRUE(WaitFor([&] { return std::system(look.c_str()) == 0; }));
        closing.start(10);  // the program may still read the archive's new list
    });
    EXPECT_EQ(Program(true).run({folder / "sample.zip"}), 0);
    EXPECT_EQ(user.said.size(), 1u) << "it was rescued, too";
}

TEST_F(ProgramStart, SaysOfRescuedWorkThatItIsNoLongerEncrypted) {
    const fs::path laid = UserFolder(UserPlace::Cache) / "work/killed/opened-1/1";
    fs::create_directories(laid);
    // Both rounds leave the same letter and differ only in the note on the folder. The warning
    // must appear for the secret contents and be absent for the plain ones.
    for (const auto& contents : {LaidFolder::Contents::Secret, LaidFolder::Contents::Plain}) {
        std::error_code reason;
        // Made anew in each round, because the run before has taken the work away.
        fs::create_directories(laid);
        LaidFolder(laid).note({}, contents, reason);
        std::ofstream(laid / "letter.txt") << "written there";
        const ScriptedUser user;
        QTimer::singleShot(0, [] { QApplication::closeAllWindows(); });
        Program(true).run({});
        ASSERT_FALSE(user.said.empty());
        EXPECT_EQ(user.said.front().contains("暗号化されないまま"), contents == LaidFolder::Contents::Secret);
    }
}

// Whoever comes back from an editor takes his text for saved in the archive.
TEST_F(ProgramStart, TellsAtOnceWhatIsSavedIntoAnEndedRun) {
    const fs::path left = UserFolder(UserPlace::Cache) / "work/ended/new-1";
    const ScriptedUser user;
    QTimer::singleShot(0, [&] {
        // The search at the start must be over before the file appears. Otherwise that search
        // could find it, and nothing would be proven about later ones.
        QThreadPool::globalInstance()->waitForDone();  // with what lay there at the start
        fs::create_directories(left);
        fs::copy_file(folder / "sample.zip", left / "late.zip");
        // Stands for the user coming back to the window from another program.
        Q_EMIT qApp->applicationStateChanged(Qt::ApplicationActive);
        EXPECT_TRUE(WaitFor([&] { return !user.said.empty(); }));
        EXPECT_TRUE(user.said.back().contains("rescued/late.zip")) << user.said.back().toStdString();
        QApplication::closeAllWindows();
    });
    EXPECT_EQ(Program(true).run({}), 0);
    // Told once, and not again when the window closes.
    EXPECT_EQ(user.said.size(), 1u);
}

// As on a full disk. Whoever makes room there comes back to the window again and again.
TEST_F(ProgramStart, TellsOnceOfWorkThatCannotBeMoved) {
    const fs::path left = UserFolder(UserPlace::Cache) / "work/killed/new-1";
    const fs::path rescued = UserFolder(UserPlace::Data) / "rescued";
    fs::create_directories(left);
    fs::copy_file(folder / "sample.zip", left / "stays.zip");
    fs::remove_all(rescued);
    // A plain file in the place of the folder also stops root, whom permissions would not.
    std::ofstream(rescued).close();  // no folder can be made there
    const ScriptedUser user;
    QTimer::singleShot(0, [&] {
        EXPECT_TRUE(WaitFor([&] { return !user.said.empty(); }));
        Q_EMIT qApp->applicationStateChanged(Qt::ApplicationActive);
        // The second search works on another thread and its result arrives as an event. Without
        // both waits the window could close before a repeated message had a chance to show.
        QThreadPool::globalInstance()->waitForDone();
        QCoreApplication::processEvents();
        QApplication::closeAllWindows();
    });
    EXPECT_EQ(Program(true).run({}), 0);
    ASSERT_EQ(user.said.size(), 1u);
    // The message has to name the place where the work still lies, not the one where it could not
    // go.
    EXPECT_TRUE(user.said.front().contains("killed/new-1/stays.zip")) << user.said.front().toStdString();
    // Left behind, this file would also block the rescues of later tests.
    fs::remove(rescued);
    fs::remove_all(left.parent_path());
}

// It is a hidden one, which a name alone does not lead to.
TEST_F(ProgramStart, ShowsTheFolderOfRescuedWorkToWhoWantsIt) {
    const fs::path left = UserFolder(UserPlace::Cache) / "work/killed/new-1";
    fs::create_directories(left);
    fs::copy_file(folder / "sample.zip", left / "shown.zip");
    WriteProfileInt({"Option", "UseFiler"}, 1);
    // The folder to show is added as the last argument, so this "file manager" leaves a link
    // called "rescued" in the test's folder, and the file can be seen through it.
    WriteProfileString({"Option", "Filer"}, "ln -s -t " + folder.string());
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    QTimer::singleShot(0, [] { QApplication::closeAllWindows(); });
    Program(true).run({});
    // The command runs as a process of its own and may finish only after run() has returned.
    EXPECT_TRUE(WaitFor([&] { return fs::exists(folder / "rescued/shown.zip"); }));
    // The settings outlive this test, and other tests should not call ln.
    WriteProfileInt({"Option", "UseFiler"}, 0);
}

TEST_F(ProgramStart, AfterItsWindowItAnswersNobodyAnyMore) {
    const std::string socket = UserFolder(UserPlace::Runtime) / std::to_string(getpid());
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    // Ignored, the signal leaves a write beyond the limit to fail with an error, as on a full
    // disk, instead of killing the tests.
    std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_TRUE(ArcPasswords().SetMasterPassword("master", Authentication::MasterPassword));
    QTimer::singleShot(0, [&] {
        EXPECT_TRUE(WaitFor([&] { return IsThere(socket); }));
        // Ten bytes are too few for the password store. Only the soft limit is lowered; a lowered
        // hard one could not be raised again by an ordinary user.
        const rlimit full = {10, limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
        // The record cannot be written now and has to wait in memory until the window has closed.
        EXPECT_FALSE(ArcPasswords().addRecords({{"/a.zip", {"waits"}}}));
        QApplication::closeAllWindows();
    });
    // This dialog comes up after the window. By then the socket must be gone, or another program
    // could still hand over work to one that is ending.
    WhenDialogOpens([&](QWidget* told) {
        EXPECT_FALSE(IsThere(socket));
        setrlimit(RLIMIT_FSIZE, &limit);
        // Set before the first dialog closes, as the question may follow at once. With the old
        // limit back, the retry can succeed.
        WhenDialogOpens([](QWidget* question) { Press(question, Button::Retry); });
        told->close();
    });
    EXPECT_EQ(Program(true).run({}), 0);
    // A new object reads the stored file, so a record that was only in memory would not be found.
    CMemArcPassData stored;
    ASSERT_TRUE(stored.unlock("master"));
    EXPECT_EQ(stored.records().count("/a.zip"), 1u);
}

TEST_F(ProgramStart, EndsWithItsWindowAlsoWhileAnotherOneStaysOpen) {
    // Closing a QDialog goes through reject(). As this one does nothing, the dialog stays open,
    // whoever tries to close it.
    struct RunningSearch : QDialog {
        void reject() override {}
    };
    // Declared outside the timer's function, so that the dialog lives on while the program ends.
    std::unique_ptr<RunningSearch> search;
    QTimer::singleShot(0, [&] {
        search = std::make_unique<RunningSearch>();
        // Qt does not count such a window when it decides whether the last one has closed.
        search->setAttribute(Qt::WA_QuitOnClose, false);
        search->show();
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (qobject_cast<CMainFrame*>(window)) window->close();
        }
    });
    QTimer::singleShot(std::chrono::seconds(60), [] { QCoreApplication::exit(1); });
    EXPECT_EQ(Program(true).run({}), 0);
}

// Whoever asks for what is on the clipboard would hang until the last file is removed.
TEST_F(ProgramStart, AnswersOtherProgramsWhileItCleansUp) {
    // Set on the main thread and read on a worker, hence atomic.
    std::atomic<bool> isClosed = false, hasAnswered = false;
    const auto waitFor = [](const std::atomic<bool>& flag) { eventually([&] { return flag.load(); }); };
    QTimer::singleShot(0, [&] {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (dynamic_cast<CMainFrame*>(window))
                QObject::connect(window, &QObject::destroyed, [&] { isClosed = true; });
        }
        // The worker waits until the window is destroyed, then posts a call to the main thread and
        // stays busy until it is answered. That happens only if the main thread still handles
        // events after its window has gone.
        QThreadPool::globalInstance()->start([&] {
            waitFor(isClosed);
            QMetaObject::invokeMethod(
                qApp, [&] { hasAnswered = true; }, Qt::QueuedConnection);
            waitFor(hasAnswered);
        });
        QApplication::closeAllWindows();
    });
    EXPECT_EQ(Program(true).run({}), 0);
    EXPECT_TRUE(hasAnswered);
}

TEST_F(ProgramStart, WindowOpensBrowsesAndExtracts) {
    CKAVOROApp application;
    CMainFrame window(application);
    window.show();
    QAction& extract = *window.commands().action(Cmd::Extract);
    EXPECT_FALSE(extract.isEnabled());
    EXPECT_FALSE(window.commands().action(Cmd::CreateSelfExtractor)->isEnabled());

    // The second list names entries to select. The window goes to the folder that holds them, here
    // 資料.
    window.openArchives({folder / "sample.zip"}, {"資料/読んで.txt"});
    EXPECT_TRUE(extract.isEnabled());
    EXPECT_EQ(window.document().current().currentFolder, "資料");
    EXPECT_EQ(window.list().selectedEntries().size(), 1u);
    EXPECT_TRUE(window.windowTitle().endsWith("sample.zip [ZIP] - Kavoro")) << window.windowTitle().toStdString();
    EXPECT_EQ(application.recentFiles().archives().front(), folder / "sample.zip");

    window.tree().showFolder(window.document().current().entries->find("資料"));
    window.commands().action(Cmd::Refresh)->trigger();
    EXPECT_EQ(window.list().selectedEntries().size(), 1u) << "the selection outlives a new listing";

    window.commands().action(Cmd::FolderUp)->trigger();
    EXPECT_EQ(window.document().current().currentFolder, "");
    // The folder 資料 and the file top.txt; at the top there is no way further up.
    EXPECT_EQ(window.list().rows().rowCount(), 2);
    EXPECT_FALSE(window.commands().action(Cmd::FolderUp)->isEnabled());

    WriteProfileInt({"Option", "Exploler"}, 0);
    EXPECT_TRUE(ExtractFiles(window.document(), &window, {}, folder / "window", ExtractWay::AtOnce).done);
    EXPECT_EQ(fs::file_size(folder / "window/top.txt"), 50000u);

    // The same contents under another path count as another archive, which gets a second tab.
    fs::copy_file(folder / "sample.zip", folder / "other.zip", fs::copy_options::overwrite_existing);
    window.openArchives({folder / "sample.zip"});
    EXPECT_EQ(window.document().tabs().size(), 1u) << "an open archive is shown, not opened twice";
    window.openArchives({folder / "other.zip"});
    EXPECT_EQ(window.document().tabs().size(), 2u);
    // Once for each of the two tabs; only without any archive do the commands and the title return
    // to their first state.
    window.commands().action(Cmd::CloseArchive)->trigger();
    window.commands().action(Cmd::CloseArchive)->trigger();
    EXPECT_FALSE(extract.isEnabled());
    EXPECT_EQ(window.windowTitle(), "Kavoro");
}

TEST_F(ProgramStart, DropsAndOtherProgramsOpenArchivesOfAnyName) {
    const std::string odd = folder / "a%41\xFF b.zip";  // no UTF-8, and looks like an encoded address
    fs::copy_file(folder / "sample.zip", odd, fs::copy_options::overwrite_existing);
    CKAVOROApp application;
    CMainFrame window(application);
    window.show();

    QMimeData files;
    // Every byte but the slash is encoded once: "%41" becomes "%2541" and the byte FF becomes
    // "%FF". Decoding once gives the name back, decoding twice would turn "%41" into "A", and a
    // detour through UTF-8 would lose the FF.
    files.setUrls({QUrl::fromEncoded("file://" + QByteArray::fromStdString(odd).toPercentEncoding("/"))});
    QDragEnterEvent enter({10, 10}, Qt::CopyAction, &files, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(&window, &enter);
    QDropEvent drop({10, 10}, Qt::CopyAction, &files, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(&window, &drop);
    // Gives what the drop may have queued its turn before the result is looked at.
    QCoreApplication::processEvents();
    EXPECT_EQ(window.document().current().path, odd);

    const QByteArray second = QByteArray::fromStdString(folder / "sample.zip");
    EXPECT_EQ(window.answerInstance({{"request", "open"}, {"archive", second}})[QLatin1String("answer")].toString(),
              "opened");
    QCoreApplication::processEvents();
    EXPECT_EQ(window.document().tabs().size(), 2u);
    EXPECT_EQ(window.document().current().path, second.toStdString());
    // The file does exist in the current folder, yet a relative name is refused: the program that
    // asks may have another current folder and mean another file.
    EXPECT_EQ(
        window.answerInstance({{"request", "open"}, {"archive", QByteArray("sample.zip")}})[QLatin1String("answer")]
            .toString(),
        "failed");
}
