#pragma once

#include <atomic>
#include <optional>
#include <string>

// Waits until standard input has something or has ended. False when a signal ends the program, which only the window's
// thread learns by itself, or, for a worker, once `stop` is set.
bool WaitForInput(const std::atomic<bool>* stop = nullptr);

// The next line of standard input, which may begin and end as on Windows: nobody could type a password that has the
// mark of UTF-8 or a CR. Nothing when there is none, or when the wait for it was broken off.
std::optional<std::string> ReadInputLine(const std::atomic<bool>* stop = nullptr);
