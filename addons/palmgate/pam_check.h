#pragma once

#include <functional>
#include <optional>
#include <string>

// The folder of PAM's service files; null for the system's. Tests link another definition of this one function.
const char* PamFolder();

struct PamConversation {
    std::function<std::optional<std::string>(const std::string& prompt, bool secret)> ask;  // nothing: cancelled
    std::function<void(const std::string& text)> tell;
};

enum class PamVerdict { Verified, WrongAnswer, Cancelled, Unavailable };  // Unavailable: refused without a question

// Authenticates the user who runs the program with the service "kavoro", for which PAM takes its "other" rules unless
// an administrator wrote some. An account without a password never passes. Blocks: for workers.
PamVerdict CheckUserWithPam(const PamConversation& conversation);
