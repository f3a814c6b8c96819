#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

// The passwords that opened something while the program runs, by the archive's path. Never stored; any thread may ask.
class ArcPasswords {
public:
    void remember(const std::string& archive, const std::string& password);
    std::optional<std::string> recall(const std::string& archive) const;
    void forget(const std::string& archive);

private:
    mutable std::mutex lock;
    std::unordered_map<std::string, std::string> known;
};
ArcPasswords& RememberedPasswords();

// Without a window: typed on the terminal, or the next line of standard input. Nothing when there is none.
std::optional<std::string> ReadPassword(const std::string& name);
