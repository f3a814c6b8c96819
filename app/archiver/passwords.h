#pragma once

#include <optional>
#include <string>

// Without a window: typed on the terminal, or the next line of standard input. Nothing when there is none.
std::optional<std::string> ReadPassword(const std::string& name);
