#pragma once

#include <optional>
#include <string>
#include <vector>

// From now on Ctrl+C and its kin only ask the program to stop, so that it can clean up.
void WatchSignals();
bool StopWasSignalled();

// For all programs that are started from now on: one in which they can show our texts.
void UseReadableLocale();

bool HasDesktop();
// Whether there is a terminal, or a tool that shows dialogs. Without a desktop nothing better can be had.
bool CanAskUser();
// Goes on in a terminal window, which stays open until the user has read the end. Returns only when there is none,
// after a message that says so.
void ContinueInTerminalWindow();
void AskForTerminal();                            // that message
std::string FindInPath(const std::string& name);  // empty when there is none

struct Child {
    std::vector<std::string> arguments;
    std::string folder;           // empty: ours
    int program = -1;             // the program as an open file; else the first argument is its path
    int input = -1, output = -1;  // descriptors; -1: ours. The output takes errors too
    bool ownSession = false;      // away from our terminal
};
int StartChild(const Child& child);  // its number, or -1 and errno
// Its exit code. A signal to stop is passed on to it.
int WaitForChild(int number);

struct ChildOutput {
    int exitCode = 0;
    std::string text;  // the end of what it wrote, when that is very much
};
// Runs it to its end with this short input. Nothing when it did not start.
std::optional<ChildOutput> RunChild(Child child, const std::string& input, bool withErrors);
