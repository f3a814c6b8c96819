#include "common/files/change_lock.h"

#include <sys/stat.h>

#include <chrono>
#include <thread>

// The lock is a hidden neighbour that is never committed: SafeFile lets only one writer have it, and takes away what a
// killed one left. The file itself cannot be locked, because it is replaced and may not exist yet.
bool ChangeLock::take(const std::filesystem::path& file, const std::function<bool()>& goOnWaiting) {
    constexpr std::chrono::milliseconds pause(30);
    std::error_code reason;
    std::filesystem::path name = std::filesystem::weakly_canonical(file, reason);
    if (reason) name = file;
    name += ".kavoro-lock";
    while (!m_held.emplace(name, reason) && reason == std::errc::device_or_resource_busy) {
        if (!goOnWaiting()) return false;
        std::this_thread::sleep_for(pause);
    }
    constexpr mode_t everybody = 0666;  // who may not open it takes it for a leftover; there is nothing in it
    fchmod(m_held->descriptor(), everybody);
    return true;
}
