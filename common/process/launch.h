#pragma once

#include <sys/types.h>

#include <csignal>
#include <filesystem>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

// How a program begins its life: in a session of its own, with nothing of ours but what is named here.
struct Launch {
    std::vector<std::string> arguments;  // the first names the program, as FindArcLibrary knows it
    std::filesystem::path folder;        // empty: the current one
    std::vector<std::pair<std::string, std::string>> environment;  // added to ours
    int input = -1;       // descriptors; -1: nothing to read, nobody who listens
    int output = -1;      // also for errors
    int terminal = -1;    // becomes the terminal of the session
    bool forget = false;  // it needs nobody who waits for it
};

// The process number, which is also that of its group unless it is forgotten; -1 and the reason when it did not start.
pid_t StartProcess(const Launch& launch, std::error_code& reason);

// For the beginning of main(). Many daemons ignore the ends of their children. Whoever inherits that never learns how
// the programs that it starts itself have ended.
inline void HearOfEndedPrograms() {
    std::signal(SIGCHLD, SIG_DFL);
}
