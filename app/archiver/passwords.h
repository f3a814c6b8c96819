#pragma once

#include <atomic>
#include <optional>
#include <string>

// The next line of standard input. Nothing when there is none, when a signal ends the program, or, for a worker, once
// `stop` is set.
std::optional<std::string> ReadInputLine(const std::atomic<bool>* stop = nullptr);

// Without a window: typed on the terminal, or the next line of standard input. Nothing when there is none, or
// when the user breaks off.
std::optional<std::string> ReadPassword(const std::string& name, const std::atomic<bool>* stop = nullptr);

// The same for a password that will encrypt something: a terminal asks twice, and gives nothing when the two differ.
std::optional<std::string> ReadNewPassword(const std::string& name);
