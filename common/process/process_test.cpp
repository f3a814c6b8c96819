#include "common/process/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

#include <fstream>
#include <thread>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/process/input.h"
#include "common/process/launch.h"
#include "common/testing/eventually.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

ConsoleResult shell(const std::string& script, const ConsoleOptions& options = {}) {
    std::error_code reason;
    return RunConsoleTool({"sh", "-c", script}, options, reason);
}

std::string fileText(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST(Process, HearsHowProgramsEndAlsoBelowADaemonThatDoesNot) {
    const pid_t child = fork();
    if (child == 0) {
        signal(SIGCHLD, SIG_IGN);
        HearOfEndedPrograms();
        _exit(shell("exit 7").exitCode);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(WEXITSTATUS(status), 7);
}

TEST(Process, SplitsTypedArguments) {
    const fs::path program = UserFolder(UserPlace::Home) / "my editor";
    std::ofstream(program) << "x";
    const std::vector<std::pair<std::string, std::vector<std::string>>> cases = {
        {"", {}},
        {"  ", {}},
        {"gedit", {"gedit"}},
        {" gedit  -w\t--new ", {"gedit", "-w", "--new"}},
        {"\"/opt/my tool\" \"\" a\"b c\"d", {"/opt/my tool", "", "ab cd"}},
        {"x \"open end", {"x", "open end"}},
        {program.string(), {program.string()}},
        {program.string() + " -w", {UserFolder(UserPlace::Home) / "my", "editor", "-w"}},
    };
    for (const auto& [typed, arguments] : cases) EXPECT_EQ(SplitArguments(typed), arguments) << typed;
}

TEST(Process, ArgumentsArriveAsTheyAre) {
    std::error_code reason;
    const std::string odd = "a b'\"$HOME\n*\xff;";
    const ConsoleResult result = RunConsoleTool({"printf", "%s|", odd, "", "-x"}, {}, reason);
    EXPECT_EQ(result.exitCode, 0);
    EXPECT_EQ(result.output, odd + "||-x|");
}

// It looks for its library beside the path by which it was called.
TEST(Process, ProgramsFindWhatLiesBesideThem) {
    std::error_code reason;
    EXPECT_EQ(RunConsoleTool({"7z.exe", "i"}, {}, reason).exitCode, 0);
}

TEST(Process, TellsHowAProgramEnded) {
    std::error_code reason;
    EXPECT_EQ(shell("echo out; echo err >&2; exit 7").exitCode, 7);
    EXPECT_EQ(shell("echo out; echo err >&2").output, "out\nerr\n");
    EXPECT_EQ(RunConsoleTool({"sh", "-c", "kill -9 $$"}, {}, reason).exitCode, -1);
    EXPECT_TRUE(reason);
    EXPECT_EQ(RunConsoleTool({"no-such-program-anywhere"}, {}, reason).exitCode, -1);
    EXPECT_EQ(reason, std::errc::no_such_file_or_directory);
    ConsoleOptions nowhere;
    nowhere.folder = "/no/such/folder";
    EXPECT_EQ(RunConsoleTool({"true"}, nowhere, reason).exitCode, -1);
    EXPECT_EQ(reason, std::errc::no_such_file_or_directory);
}

TEST(Process, FolderAndEnvironment) {
    setenv("KAVORO_TEST_OLD", "old", 1);
    ConsoleOptions options;
    options.folder = "/usr";
    options.environment = {{"KAVORO_TEST_OLD", "new"}, {"KAVORO_TEST_MORE", "a=b"}};
    EXPECT_EQ(shell("pwd; echo $KAVORO_TEST_OLD $KAVORO_TEST_MORE; env | grep -c KAVORO_TEST", options).output,
              "/usr\nnew a=b\n2\n");
}

TEST(Process, InputAndOutputLargerThanAnyPipe) {
    ConsoleOptions options;
    options.input.assign(3'000'000, 'x');
    size_t heard = 0;
    options.output = [&](std::string_view piece) { heard += piece.size(); };
    EXPECT_EQ(shell("cat", options).output, options.input);
    EXPECT_EQ(heard, options.input.size());
    // One that does not read it must neither hang nor end us by a signal.
    EXPECT_EQ(shell("exec <&-; echo done", options).output, "done\n");
    EXPECT_EQ(shell("cat").output, "");
}

TEST(Process, OpenFilesAndSignalsStayHere) {
    const int leaking = open("/dev/null", O_RDONLY);  // without O_CLOEXEC, as other libraries do it
    signal(SIGPIPE, SIG_IGN);
    const std::string output = shell("ls /proc/self/fd | wc -l; yes | head -1; grep SigBlk /proc/self/status").output;
    signal(SIGPIPE, SIG_DFL);
    close(leaking);
    EXPECT_EQ(output, "4\ny\nSigBlk:\t0000000000000000\n");  // the fourth is the folder that ls reads
}

TEST(Process, WhatIsLeftRunningDoesNotHoldUsUp) {
    const std::string left = shell("sleep 100 & echo $!").output;
    EXPECT_EQ(kill(std::stoi(left), SIGKILL), 0) << "it was waited for";
}

TEST(Process, CancelEndsAWholeFamilyThatRefuses) {
    const fs::path pids = UserFolder(UserPlace::Home) / "pids";
    std::atomic<bool> cancel = false;
    ConsoleOptions options;
    options.cancel = &cancel;
    options.output = [&](std::string_view) { cancel = true; };
    std::error_code reason;
    const std::string script = "trap '' TERM; sh -c 'echo $$; while :; do sleep 0.1; done' > " + pids.string() +
                               " & while [ ! -s " + pids.string() +
                               " ]; do sleep 0.01; done; echo ready; while :; do sleep 0.1; done";
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(RunConsoleTool({"sh", "-c", script}, options, reason).exitCode, -1);
    EXPECT_EQ(reason, std::errc::operation_canceled);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 2900ms);  // it had the time to end by itself
    const pid_t grandchild = std::stoi(fileText(pids));
    EXPECT_TRUE(eventually([&] {
        const std::string status = fileText("/proc/" + std::to_string(grandchild) + "/stat");
        return status.empty() || status.find(") Z") != std::string::npos;
    }));
}

TEST(Process, WhatIsToEndIsAskedFirst) {
    std::error_code reason;
    EXPECT_EQ(RunConsoleTool({"sleep", "1000"}, {.timeLimit = 200ms}, reason).exitCode, -1);
    EXPECT_EQ(reason, std::errc::timed_out);

    std::atomic<bool> cancel = false;
    ConsoleOptions options;
    options.cancel = &cancel;
    options.output = [&](std::string_view) { cancel = true; };
    const ConsoleResult result = RunConsoleTool(
        {"sh", "-c", "trap 'echo tidy; exit' TERM; echo ready; while :; do sleep 0.05; done"}, options, reason);
    EXPECT_EQ(result.exitCode, -1);
    EXPECT_TRUE(result.output.ends_with("tidy\n")) << result.output;
    EXPECT_EQ(reason, std::errc::operation_canceled);
}

TEST(Process, AnswersOnATerminalOfItsOwn) {
    ConsoleOptions options;
    std::vector<std::string> questions;
    options.answers = [&](std::string_view asked) -> std::string {
        if (!asked.ends_with("? ")) return {};
        questions.emplace_back(asked);
        return "secret " + std::to_string(questions.size());
    };
    const ConsoleResult result =
        shell("printf 'Password? ' > /dev/tty; read a < /dev/tty; printf 'Again? '; read b; echo \"[$a|$b]\"; exit 3",
              options);
    EXPECT_EQ(result.exitCode, 3);
    EXPECT_EQ(questions, (std::vector<std::string>{"Password? ", "Again? "}));
    EXPECT_EQ(result.output, "Password? Again? [secret 1|secret 2]\n");  // what is typed does not come back
}

TEST(Process, NothingIsLostWhenWeReadSlowerThanTheProgramWrites) {
    ConsoleOptions options;
    options.answers = [](std::string_view) { return std::string(); };
    options.output = [](std::string_view) { std::this_thread::sleep_for(60ms); };
    EXPECT_EQ(shell("printf '%012000d'", options).output.size(), 12000u);
}

TEST(Process, StartedProgramsLiveOnTheirOwn) {
    const fs::path report = UserFolder(UserPlace::Home) / "report";
    std::error_code reason;
    ASSERT_TRUE(StartProgram(
        {"sh", "-c", "pwd > report.new; ps -o sid= -p $$ >> report.new; cat >> report.new; mv report.new report"}, {},
        reason));
    ASSERT_TRUE(eventually([&] { return fs::exists(report); }));
    const std::string text = fileText(report);
    EXPECT_TRUE(text.starts_with(UserFolder(UserPlace::Home).string() + "\n"));
    EXPECT_NE(std::stoi(text.substr(text.find('\n'))), getsid(0));
    const fs::path number = UserFolder(UserPlace::Home) / "number";
    const pid_t started = StartProcess({.arguments = {"sh", "-c", "echo $$ > number.new; mv number.new number"},
                                        .folder = number.parent_path(),
                                        .forget = true},
                                       reason);
    ASSERT_TRUE(eventually([&] { return fs::exists(number); }));
    EXPECT_EQ(std::stoi(fileText(number)), started);
    EXPECT_FALSE(StartProgram({"no-such-program-anywhere"}, {}, reason));
    EXPECT_EQ(reason, std::errc::no_such_file_or_directory);
    EXPECT_FALSE(StartProgram({}, {}, reason));
}

TEST(Process, LinesOfInputComeFromEitherSystem) {
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    const Descriptor before(dup(STDIN_FILENO)), reader(ends[0]);
    Descriptor writer(ends[1]);
    dup2(reader.get(), STDIN_FILENO);
    const std::string_view text =
        "\xEF\xBB\xBF"
        "from Windows\r\n\r\nfrom here\nlast";
    EXPECT_EQ(write(writer.get(), text.data(), text.size()), std::ssize(text));
    writer.reset();
    for (const char* line : {"from Windows", "", "from here", "last"}) EXPECT_EQ(ReadInputLine(), line);
    EXPECT_EQ(ReadInputLine(), std::nullopt);
    dup2(before.get(), STDIN_FILENO);
}

TEST(Process, LogsLeaveOutCountsInPercent) {
    EXPECT_EQ(ConsoleLogText("a\r\n\r\n 10%\r 50%\r100%\rdone\n 1%\r 2%\nlast"), "a\n\ndone\nlast\n");
    EXPECT_EQ(ConsoleLogText("Adding 100% done.txt     \b\b\b\b 45%\b\b\b\bOK\n"), "Adding 100% done.txt OK\n");
}
