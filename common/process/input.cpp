#include "common/process/input.h"

#include <poll.h>
#include <unistd.h>

#include <string_view>

// Unlike read, poll returns when a signal comes. That is the window's thread; a worker has to look at `stop`.
bool WaitForInput(const std::atomic<bool>* stop) {
    constexpr int glanceMilliseconds = 200;
    pollfd input = {STDIN_FILENO, POLLIN, 0};
    int ready = 0;
    while (ready == 0 && !(stop && *stop)) ready = poll(&input, 1, glanceMilliseconds);
    return ready == 1;
}

std::optional<std::string> ReadInputLine(const std::atomic<bool>* stop) {
    constexpr std::string_view mark = "\xEF\xBB\xBF";  // with which editors there begin a text in UTF-8
    std::string line;
    char byte = 0;  // one at a time: what follows the line answers the next question, or belongs to the script
    while (WaitForInput(stop) && read(STDIN_FILENO, &byte, 1) == 1) {
        line += byte;
        if (line == mark) line.clear();
        if (byte != '\n') continue;
        line.resize(line.size() - (line.ends_with("\r\n") ? 2 : 1));
        return line;
    }
    return line.empty() ? std::nullopt : std::optional(line);
}
