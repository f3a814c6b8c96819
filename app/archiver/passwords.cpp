#include "app/archiver/passwords.h"

#include <signal.h>
#include <termios.h>
#include <unistd.h>

#include <iostream>

#include "common/process/input.h"
#include "common/text/password_spellings.h"

namespace {

// Turns the terminal's echo off while it lives. The interrupt key ends the line instead of raising a signal, which the
// program would only notice after the question.
class HiddenTyping {
public:
    HiddenTyping() {
        tcgetattr(STDIN_FILENO, &m_before);
        termios hidden = m_before;
        hidden.c_lflag = (hidden.c_lflag | ICANON) & ~static_cast<tcflag_t>(ECHO | ISIG);
        hidden.c_cc[VEOL] = m_before.c_cc[VINTR];
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
    }
    ~HiddenTyping() {
        tcsetattr(STDIN_FILENO, TCSANOW, &m_before);
        // As the terminal does: a script around the program is meant, too. One that only lends its input has other
        // keys.
        if (m_isInterrupted) kill(tcgetpgrp(STDIN_FILENO) == getpgrp() ? 0 : getpid(), SIGINT);
    }
    HiddenTyping(const HiddenTyping&) = delete;
    HiddenTyping& operator=(const HiddenTyping&) = delete;

    void endedBy(char key) { m_isInterrupted = static_cast<cc_t>(key) == m_before.c_cc[VINTR]; }

private:
    termios m_before = {};
    bool m_isInterrupted = false;
};

std::optional<std::string> askOnTerminal(const std::string& prompt, const std::atomic<bool>* stop = nullptr) {
    constexpr size_t longestLine = 4096;  // all that a terminal keeps
    HiddenTyping hidden;
    std::cerr << prompt << std::flush;
    std::string line(longestLine, '\0');
    const ssize_t size = WaitForInput(stop) ? read(STDIN_FILENO, line.data(), line.size()) : 0;
    std::cerr << "\n";
    if (size > 0) hidden.endedBy(line[static_cast<size_t>(size) - 1]);
    if (size <= 1 || line[static_cast<size_t>(size) - 1] != '\n') return std::nullopt;
    line.resize(static_cast<size_t>(size) - 1);
    return line;
}

}  // namespace

std::optional<std::string> ReadPassword(const std::string& name, const std::atomic<bool>* stop) {
    if (isatty(STDIN_FILENO)) return askOnTerminal("'" + name + "' パスワード: ", stop);
    std::optional<std::string> line = ReadInputLine(stop);
    // A file in UTF-16 would give a password that nobody can type.
    const bool isText = line && !line->empty() && line->find('\0') == line->npos;
    return isText ? line : std::nullopt;
}

std::optional<std::string> ReadNewPassword(const std::string& name, size_t others) {
    if (!isatty(STDIN_FILENO)) return ReadPassword(name);
    const std::string more = others > 0 ? "ほか " + std::to_string(others) + " 個の書庫に共通の" : "";
    std::optional<std::string> password = askOnTerminal("'" + name + "' " + more + "新しいパスワード: ");
    if (!password) return std::nullopt;
    const std::optional<std::string> again = askOnTerminal("もう一度入力してください: ");
    if (again != password) {
        if (again) std::cerr << "パスワードが一致しません。\n";
        return std::nullopt;
    }
    // Copied along into both lines it would stay unseen, and nobody would type it later.
    if (WithoutOuterBlanks(*password) != *password) std::cerr << "パスワードの前か後ろに空白が付いています。\n";
    return password;
}
