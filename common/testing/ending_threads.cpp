// Added to every program of the sanitizer build. Its leak check comes last of all, and what belongs to a thread that
// has been told to stop, but is not quite gone, would look lost to it: Qt's thread for D-Bus ends with the program.

#include <chrono>
#include <filesystem>
#include <system_error>
#include <thread>

static bool othersRun() {
    constexpr int withOneThread = 3;  // links of the folder that has a folder for each thread
    std::error_code unknown;
    return std::filesystem::hard_link_count("/proc/self/task", unknown) > withOneThread && !unknown;
}

__attribute__((destructor)) static void waitForEndingThreads() {
    constexpr int longest = 2'000;  // milliseconds; some threads stay until the process has gone
    for (int waited = 0; waited < longest && othersRun(); ++waited)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}
