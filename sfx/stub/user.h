#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

// Whoever started the program: at a terminal, at a desktop, or a script. Each system has its own way to talk to him.
class User {
public:
    // A script gets no window and no question: every answer is yes, and a password is read from standard input.
    User(std::string title, bool isScript);
    ~User();
    User(const User&) = delete;
    User& operator=(const User&) = delete;

    enum Answer { Yes, No, All, Cancel };  // Cancel also where nobody can be asked; that has been told then
    Answer ask(const std::string& question);
    Answer askToReplace(const std::string& question);  // the only one that offers All
    std::optional<std::string> askFolder(const std::string& question, const std::string& proposed);
    std::optional<std::string> askPassword(const std::string& question);

    void tellTrouble(const std::string& text);
    void tellDone(const std::string& text);

    // May be called very often. False: the user wants it to stop.
    bool progress(uint64_t done, uint64_t total);
    // Every question does this by itself. So must whoever starts a program: the work may seem to go on until that ends.
    void endProgress();

    const std::string title;
    const bool isScript;

private:
    std::chrono::steady_clock::time_point m_nextProgress;  // none yet: the first call after a question sets it
    intptr_t m_progressPlace = 0;  // the system's own note of where progress is shown; 0: nowhere
    bool m_stopWanted = false;
};

// What the programs end with. After a program from the archive has run, it is that program's code.
enum ExitCode { ExitDone = 0, ExitFailed = 1, ExitWrongCall = 2, ExitCancelled = 3 };
