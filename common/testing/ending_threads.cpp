// Added to every program of the sanitizer build. Its leak check comes last of all, and what belongs to a thread that
// has been told to stop, but is not quite gone, would look lost to it: Qt's thread for D-Bus ends with the program.

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>
#include <system_error>
#include <thread>

namespace fs = std::filesystem;

// Those of GLib stay until the process has gone.
static bool isOfGlib(const fs::path& thread) {
    std::string name;
    std::getline(std::ifstream(thread / "comm"), name);
    return name == "gmain" || name == "gdbus" || name.starts_with("pool");
}

static bool othersRun() {
    std::error_code unknown;
    const fs::directory_iterator threads("/proc/self/task", unknown);
    return std::ranges::count_if(threads, [](const auto& thread) { return !isOfGlib(thread); }) > 1;
}

__attribute__((destructor)) static void waitForEndingThreads() {
    constexpr int longest = 2'000;  // milliseconds; one that hangs in a test may never end
    for (int waited = 0; waited < longest && othersRun(); ++waited)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}
