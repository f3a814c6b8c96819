#pragma once

#include <optional>
#include <string>
#include <vector>

// What the command line of a self-extractor says.
struct Call {
    bool isScript = false;  // -y
    std::string folder;     // -o
};
// Nothing when the words are not understood; the user has been told how to call it.
std::optional<Call> ReadCall(const std::vector<std::string>& arguments);

std::string OwnProgramName();

// Each program has this; the system's own start leads here with the arguments behind the program's name.
int RunProgram(const std::vector<std::string>& arguments);
