#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "common/archives/command.h"
#include "common/archives/host.h"

// The exit codes of the program "rar".
enum class RarExit {
    NotRun = -1,
    Done = 0,
    Warning = 1,
    Damaged = 3,
    CannotWrite = 5,
    CannotOpen = 6,
    NoFiles = 10,
    WrongPassword = 11
};

// Runs the program "rar" on a terminal of its own, and passes its progress and its questions on to the host.
class RarConsole {
public:
    // A user who gives no password, or wants no further volume, sets `cancel`.
    RarConsole(const ArcCommand& command, const ZelborHost& host, std::atomic<bool>& cancel);

    struct Call {
        std::vector<std::string> words;  // the command letter and its switches
        std::string archive;
        std::filesystem::path list = {};  // a file made by ListOf, or none
        std::filesystem::path folder = {};
        uint64_t bytes = 0;                     // what 100 % stands for
        std::function<bool()> volumeDone = {};  // with "-vp", before the user is asked; false stops
    };
    struct Outcome {
        RarExit exit = RarExit::NotRun;
        std::string log;         // its output without progress and questions
        std::string complaints;  // the lines of the log that tell what went wrong
    };
    Outcome run(const Call& call);

    bool hasPassword() const { return m_password && !m_password->empty(); }
    bool askPassword(bool wrong);  // false: the user has none
    void acceptPassword() const;   // it has opened the archive

    // The program takes "*" and "?" for patterns, and a list has a name a line.
    static bool CanBeListed(const std::string& name) { return name.find_first_of("*?\r\n") == name.npos; }
    static std::string ListOf(const std::vector<std::string>& names);

private:
    std::string answer(const Call& call, std::string_view said);
    bool wantsNextVolume(const Call& call) const;
    void tellProgress(const Call& call, std::string_view said) const;

    const std::string m_archive;
    const ZelborHost& m_host;
    std::atomic<bool>& m_cancel;
    std::optional<std::string> m_password;
    bool m_wasAsked = false;
};
