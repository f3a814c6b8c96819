#pragma once

#include <atomic>
#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

// Starts a program and waits until it and everything that it has started has ended: installers often hand their work to
// a second program and leave. It waits for every child of this process, so it is for requests that have nothing else to
// do. `stop` ends the waiting, not the programs. Gives the program's exit code; -1 when it has none. Blocks.
int RunWithDescendants(const std::vector<std::string>& arguments, const std::filesystem::path& folder,
                       const std::atomic<bool>& stop, std::error_code& reason);
