// Questions go to the terminal, which main() opens where there is none; without one to zenity or kdialog.

#include "sfx/stub/user.h"

#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "sfx/linux/processes.h"
#include "sfx/stub/text.h"

namespace {

using Words = std::vector<std::string>;
using Clock = std::chrono::steady_clock;
// Work that ends within the delay shows no progress at all; after that the display changes at most
// once per step.
constexpr std::chrono::milliseconds progressDelay{500}, progressStep{200};

bool hasTerminal() {
    return isatty(STDIN_FILENO);
}

void print(const std::string& text) {
    fputs(Printable(text).c_str(), stderr);
}

// Byte by byte: what follows the line is left for the program that runs afterwards.
std::optional<std::string> readLine() {
    std::string line;
    for (char c = 0; !StopWasSignalled();) {
        const ssize_t got = read(STDIN_FILENO, &c, 1);
        // A last line without a line break still counts. An end of input before any byte, or a
        // read that a signal broke off, gives nothing.
        if (got <= 0) return got < 0 || line.empty() ? std::nullopt : std::optional(line);
        if (c == '\n') return line;
        line += c;
    }
    return std::nullopt;
}

std::optional<std::string> readHiddenLine(const std::string& prompt) {
    termios usual{};
    // Fails when the input is a pipe or a file; the line is then read without a prompt.
    const bool isTerminal = tcgetattr(STDIN_FILENO, &usual) == 0;
    termios hidden = usual;
    // ECHONL still shows the line break, so that the next output does not land behind the prompt.
    hidden.c_lflag = (hidden.c_lflag & ~ECHO) | ECHONL;
    if (isTerminal) {
        tcsetattr(STDIN_FILENO, TCSANOW, &hidden);
        print(prompt + " ");
    }
    const std::optional<std::string> line = readLine();
    // Reached after a signal too, since the handler only sets a flag. Otherwise the user's shell
    // would be left without echo.
    if (isTerminal) tcsetattr(STDIN_FILENO, TCSANOW, &usual);
    return line;
}

User::Answer askTerminal(const std::string& question, bool offersAll) {
    while (true) {
        print(question + (offersAll ? " [y:はい n:いいえ a:すべて q:中止] " : " [y:はい n:いいえ] "));
        // The end of the input and a signal to stop count as q; without that the loop would ask
        // for ever. Anything it does not know, an empty line included, is asked again.
        const std::string answer = LowerAscii(readLine().value_or("q"));
        if (answer == "y" || answer == "yes") return User::Yes;
        if (answer == "n" || answer == "no") return User::No;
        if (answer == "a" && offersAll) return User::All;
        if (answer == "q") return User::Cancel;
    }
}

// Both tools read their texts as markup.
std::string withoutMarkup(const std::string& text, bool forZenity) {
    std::string plain;
    for (const char c : Printable(text)) {
        // The text a<b reaches the tool as a&lt;b, which it shows as a<b again.
        plain += c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '\\' ? "\\\\" : std::string(1, c);
        if (c == '\n' && !forZenity) plain += "<br>";
    }
    return forZenity ? plain : "<qt>" + plain + "</qt>";
}

// Nothing when neither tool is there and works.
std::optional<ChildOutput> showBox(const std::string& title, const Words& zenity, const Words& kdialog) {
    constexpr int lastAnswer = 2;  // what lies beyond is a failure
    for (const auto& [tool, own] : {std::pair{"zenity", &zenity}, {"kdialog", &kdialog}}) {
        Words words = {FindInPath(tool), "--title", title};
        // Checked before each tool, so that a signal during zenity does not bring up kdialog as
        // well.
        if (!HasDesktop() || StopWasSignalled()) return std::nullopt;
        if (words[0].empty()) continue;
        words.insert(words.end(), own->begin(), own->end());
        std::optional<ChildOutput> output = RunChild({.arguments = words}, "", false);
        // The tools end their answer with a line break, which would spoil the comparison with a
        // button's text.
        if (output && output->text.ends_with('\n')) output->text.pop_back();
        // A tool that was killed, for example, has a code above 128, and the next one gets its
        // turn.
        if (output && output->exitCode <= lastAnswer) return output;
    }
    return std::nullopt;
}

std::optional<ChildOutput> askBox(const std::string& title, const std::string& question, const Words& zenity,
                                  const Words& kdialog) {
    const std::optional<ChildOutput> answer = showBox(title, zenity, kdialog);
    // After a signal to stop there is nothing to explain; the message below is only for a user who
    // could not be asked.
    if (answer || StopWasSignalled()) return answer;
    print(question + "\n端末もダイアログも使えないため中止します。-y を付けると何も尋ねずに実行します。\n");
    if (HasDesktop()) AskForTerminal();
    return answer;
}

std::optional<std::string> textOf(const std::optional<ChildOutput>& answer) {
    // Another exit code means that the box was cancelled. An empty text with code 0 is still an
    // answer.
    return answer && answer->exitCode == 0 ? std::optional(answer->text) : std::nullopt;
}

// zenity shows how far the work is for as long as it can read numbers. -1: there is none.
int startProgressBox(const std::string& title) {
    int ends[2];
    if (!HasDesktop() || pipe2(ends, O_CLOEXEC) != 0) return -1;
    const Words words = {FindInPath("zenity"), "--title",      title,
                         "--progress",         "--auto-close", "--text=解凍しています..."};
    const bool started = StartChild({.arguments = words, .input = ends[0]}) > 0;
    // If we kept the reading end, writing would still succeed after zenity has gone, and its
    // Cancel button would go unnoticed. The writing end belongs to the caller.
    close(ends[0]);
    if (!started) close(ends[1]);
    return started ? ends[1] : -1;
}

}  // namespace

User::User(std::string title, bool isScript) : title(std::move(title)), isScript(isScript) {}

User::~User() {
    endProgress();
}

void User::endProgress() {
    // The place is 0 while nothing is shown, stderr for a percentage in the terminal, another
    // positive number for the pipe to zenity, and -1 when no box could be opened. The questions
    // and messages below call this first, so that they do not mix with the percentage.
    if (m_progressPlace == STDERR_FILENO) {
        fputs("\r\33[K", stderr);
    } else if (m_progressPlace > 0) {
        // With --auto-close the number 100 closes the window.
        dprintf(static_cast<int>(m_progressPlace), "100\n");
        close(static_cast<int>(m_progressPlace));
    }
    m_progressPlace = 0;
    m_nextProgress = {};
}

bool User::progress(uint64_t done, uint64_t total) {
    // The empty time means that no work is under way, so the first call only starts the delay.
    if (m_nextProgress == Clock::time_point()) m_nextProgress = Clock::now() + progressDelay;
    if (!isScript && Clock::now() >= m_nextProgress) {
        m_nextProgress = Clock::now() + progressStep;
        // A place of -1 stays until endProgress, so a box that failed to open is not tried again
        // at each step.
        if (m_progressPlace == 0) m_progressPlace = isatty(STDERR_FILENO) ? STDERR_FILENO : startProgressBox(title);
        // Dividing the total first avoids an overflow, and adding 1 a division by zero: 500 of
        // 1000 gives 500 / 11 = 45. The limit of 99 leaves 100, which would close the box, to
        // endProgress.
        const int percent = static_cast<int>(std::min<uint64_t>(done / (total / 100 + 1), 99));
        const char* const form = m_progressPlace == STDERR_FILENO ? "\r%d%%" : "%d\n";
        // Its Cancel button ends zenity.
        if (m_progressPlace > 0 && dprintf(static_cast<int>(m_progressPlace), form, percent) < 0) m_stopWanted = true;
    }
    return !m_stopWanted && !StopWasSignalled();
}

User::Answer User::ask(const std::string& question) {
    endProgress();
    if (isScript) return Yes;
    if (hasTerminal()) return askTerminal(question, false);
    const auto answer = askBox(title, question, {"--question", "--text", withoutMarkup(question, true)},
                               {"--yesno", withoutMarkup(question, false)});
    // Codes 1 and 2 both mean No. Cancel is kept for the case that no box could ask.
    return !answer ? Cancel : answer->exitCode == 0 ? Yes : No;
}

User::Answer User::askToReplace(const std::string& question) {
    endProgress();
    if (isScript) return All;
    if (hasTerminal()) return askTerminal(question, true);
    const std::string yes = "はい", no = "いいえ", all = "すべて上書き";
    const auto answer =
        askBox(title, question,
               {"--question", "--switch", "--text", withoutMarkup(question, true), "--extra-button=中止",
                "--extra-button", no, "--extra-button", all, "--extra-button", yes},
               {"--menu", withoutMarkup(question, false), yes, yes, all, all, no, no});
    // Here the text decides and not the exit code: zenity prints the label of an extra button,
    // kdialog the key of the chosen entry. A closed box leaves no such text and counts as Cancel.
    return !answer ? Cancel : answer->text == yes ? Yes : answer->text == all ? All : answer->text == no ? No : Cancel;
}

std::optional<std::string> User::askFolder(const std::string& question, const std::string& proposed) {
    endProgress();
    if (isScript) return proposed;
    if (hasTerminal()) print(question + " [" + proposed + "] ");
    const std::optional<std::string> typed =
        hasTerminal()
            ? readLine()
            : textOf(askBox(title, question, {"--entry", "--width=480", "--text", question, "--entry-text", proposed},
                            {"--inputbox", question, proposed}));
    // An empty answer accepts the proposed folder, while no answer at all is passed on as a
    // refusal.
    return typed && typed->empty() ? proposed : typed;
}

std::optional<std::string> User::askPassword(const std::string& question) {
    endProgress();
    // A script is not spared this question: its password is read from standard input, also when
    // that is a pipe.
    if (!isScript && !hasTerminal())
        return textOf(
            askBox(title, question, {"--entry", "--hide-text", "--text", question}, {"--password", question}));
    const std::optional<std::string> line = readHiddenLine(question);
    if (!line && !StopWasSignalled()) print("パスワードが必要です。\n");
    return line;
}

void User::tellTrouble(const std::string& text) {
    endProgress();
    print(text + "\n");
    // A box is added only when the line just printed has probably reached nobody, because neither
    // stream is a terminal.
    if (!isScript && !hasTerminal() && !isatty(STDERR_FILENO))
        showBox(title, {"--error", "--text", withoutMarkup(text, true)}, {"--error", withoutMarkup(text, false)});
}

void User::tellDone(const std::string& text) {
    endProgress();
    puts(Printable(text).c_str());
    if (!isScript && !hasTerminal() && !isatty(STDOUT_FILENO))
        showBox(title, {"--info", "--text", withoutMarkup(text, true)}, {"--msgbox", withoutMarkup(text, false)});
}
