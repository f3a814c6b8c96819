#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

// For settings in which a user wrote a program with options: blanks separate, double quotes hold together. A text that
// as a whole names an existing file is one argument. The file to open is appended as an argument of its own.
std::vector<std::string> SplitArguments(std::string_view typed);

// Starts and forgets: own session, no input, in the home folder when none is named. Never through a shell; the program
// is found by FindArcLibrary.
bool StartProgram(const std::vector<std::string>& arguments, const std::filesystem::path& folder,
                  std::error_code& reason);

struct ConsoleOptions {
    std::filesystem::path folder;                  // empty: the current one
    std::string input;                             // the road for passwords
    std::function<void(std::string_view)> output;  // each piece, error output included
    const std::atomic<bool>* cancel = nullptr;     // asks the program to end, after three seconds ends it
    std::chrono::milliseconds timeLimit{0};        // 0: none
    std::vector<std::pair<std::string, std::string>> environment;
    // Gives the program a terminal of its own (echo off) and answers what it asks there: gets what was written since
    // the last answer, gives the line to type or nothing. All it writes goes to that terminal then.
    std::function<std::string(std::string_view)> answers;
};
struct ConsoleResult {
    int exitCode = -1;  // -1: did not start, was cancelled or ended by a signal
    std::string output;
};

// Runs the program to its end. Blocks; call it on a worker.
ConsoleResult RunConsoleTool(const std::vector<std::string>& arguments, const ConsoleOptions& options,
                             std::error_code& reason);

// The first word of the program's output that looks like a version, "7.01"; empty when there is none.
std::string VersionToldBy(const std::vector<std::string>& arguments);

// What a log keeps of a console program's output: of progress that was written over and over in one line, only what is
// no count in percent.
std::string ConsoleLogText(std::string_view output);
