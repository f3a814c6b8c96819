#pragma once

#include <optional>
#include <string>
#include <vector>

// What the command line of a self-extractor says.
struct Call {
    bool isScript = false;  // -y
    std::string folder;     // -o
};
// Nothing when there is no work: the user asked how to call it, or the words are not understood. That has been told,
// and `exitCode` goes with it.
std::optional<Call> ReadCall(const std::vector<std::string>& arguments, int& exitCode);

std::string OwnProgramName();

// Each program has this; the system's own start leads here with the arguments behind the program's name.
int RunProgram(const std::vector<std::string>& arguments);
