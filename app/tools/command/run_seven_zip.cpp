/*
 * Runs `7z` on a worker under a progress window, answers its prompts meanwhile, and then shows an
 * error box, the log or nothing. Answers gets the program's output, puts questions to the user and
 * returns what is to be typed. It shares the cancel flag with the progress window, so giving up in
 * a question ends the run as cancelling there does.
 */
#include "app/tools/command/run_seven_zip.h"

#include <QPointer>

#include "app/core/file_jobs.h"
#include "app/dialogs/log_window.h"
#include "app/tools/command/command_line.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/process/process.h"
#include "engine/dialogs/progress.h"
#include "engine/dialogs/questions.h"

namespace {

constexpr const char* sevenZipSite = "https://www.7-zip.org/";

// What stays on a terminal: the program rubs its progress out with backspaces.
std::string asOnScreen(std::string_view output) {
    // `12%`, three backspaces and `ok` leave `ok`. A backspace at the start of a line removes
    // nothing, so finished lines stay.
    std::string text;
    for (const char character : output) {
        if (character != '\b' && character != '\r')
            text += character;
        else if (character == '\b' && !text.empty() && text.back() != '\n')
            text.pop_back();
    }
    return text;
}

// Answers what the program asks on its terminal. Called on the worker.
class Answers {
public:
    // `cancel` is held by reference, so the progress window that owns it must outlive this object.
    Answers(QWidget* owner, std::optional<std::string> password, std::atomic<bool>& cancel)
        : m_owner(owner), m_password(std::move(password)), m_cancel(cancel) {}

    std::string operator()(std::string_view said) {
        // Without a line break or backspace the search gives npos, and adding 1 makes it 0: the
        // whole output is the prompt.
        const std::string_view prompt = said.substr(said.find_last_of("\n\b") + 1);
        if (m_cancel) return {};
        if (prompt.starts_with("? (Y)es") && prompt.ends_with("? ")) return overwrite(said);
        const bool wantsPassword = prompt.starts_with("Enter password") || prompt.starts_with("Verify password");
        // The closing colon shows that the prompt has arrived whole; until then the answer is
        // empty.
        return wantsPassword && prompt.ends_with(':') ? password() : std::string();
    }

private:
    std::string overwrite(std::string_view said) {
        // Takes the text from "Would you like" up to the line of the prompt itself. Where those
        // words are missing, `start` is the end of the output and the question is empty, as substr
        // would throw beyond it.
        const size_t start = std::min(said.rfind("Would you like"), said.size());
        const std::string question = asOnScreen(said.substr(start, said.rfind('\n') - start));
        const int answer =
            AppMessageBox(ToQString(question), Box::YesNoCancel | Box::Question, m_owner, {.isSeenFirst = true});
        // Cancel and closing the box both count as quitting.
        if (answer != Button::Yes && answer != Button::No) m_cancel = true;
        return answer == Button::Yes ? "y" : answer == Button::No ? "n" : "q";
    }

    std::string password() {
        // The dialog belongs to the window's thread, while this runs on the worker. A password
        // once given also answers later prompts, such as the one to verify it; an empty one
        // cancels the run.
        RunInWindow([this] {
            std::string typed;
            if (!m_password && AskPassword(m_owner, "書庫", false, typed) == ZelborYes) m_password = typed;
        });
        if (m_password.value_or("").empty()) m_cancel = true;
        return m_password.value_or("");
    }

    QWidget* m_owner;
    std::optional<std::string> m_password;
    std::atomic<bool>& m_cancel;
};

// The program's name stands in its first line, and its home page goes behind it.
std::string logOf(const std::string& output) {
    std::string text = asOnScreen(output);
    // If there is nothing but line breaks, npos as the length erases it all, and no home page is
    // added.
    text.erase(0, text.find_first_not_of("\r\n"));
    if (const size_t end = text.find_first_of("\r\n"); end != text.npos)
        text.insert(end, std::string("  ") + sevenZipSite);
    return text;
}

}  // namespace

void RunSevenZip(QWidget* owner, const QString& command, const std::string& folder, bool showLog) {
    SevenZipCall call = ParseCommand(command);
    call.arguments.insert(call.arguments.begin(), SevenZipProgram);
    // Becomes null if the owner is destroyed during the run, so the boxes below don't get a
    // dangling pointer.
    const QPointer window(owner);
    std::error_code trouble;
    ConsoleResult result;
    {
        // The inner block closes the progress window before a box or the log opens.
        CMyAnimate progress(owner, ProgressKind::Convert);
        progress.setStatus("実行しています...");
        progress.setText(FromQString(WithoutPassword(command)));
        const ConsoleOptions options{.folder = folder,
                                     .cancel = &progress.cancelFlag(),
                                     .environment = {{"LC_ALL", "C.UTF-8"}},
                                     .answers = Answers(owner, call.password, progress.cancelFlag())};
        result = RunOnWorker([&] { return RunConsoleTool(call.arguments, options, trouble); }, &progress.cancelFlag());
        if (progress.cancelled()) return;
    }
    if (trouble) return ShowSystemErrorBox(trouble, Tr(Str::CouldNotRun), window);
    // `trouble` tells that the program could not be run; a bad exit code comes from the program
    // itself, whose log then explains it even if `showLog` is false.
    const bool hasFailed = result.exitCode != 0;
    if (!showLog && !hasFailed) return;
    ShowLogWindow(window,
                  {.text = logOf(result.output),
                   .type = command.startsWith('t') ? LogWindowType::Test : LogWindowType::Output,
                   .verdict = hasFailed ? QString("7z は終了コード %1 で終了しました。").arg(result.exitCode) : "",
                   .isGood = !hasFailed});
}
