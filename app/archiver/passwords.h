#pragma once

#include <atomic>
#include <optional>
#include <string>

// Without a window: typed on the terminal, or the next line of standard input. Nothing when there is none, or
// when the user breaks off.
std::optional<std::string> ReadPassword(const std::string& name, const std::atomic<bool>* stop = nullptr);

// The same for a password that will encrypt something: a terminal asks twice, and gives nothing when the two differ.
// `others` is the number of further archives that get the same one.
std::optional<std::string> ReadNewPassword(const std::string& name, size_t others = 0);
