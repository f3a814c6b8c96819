#include "common/files/change_lock.h"

#include <sys/stat.h>

#include <chrono>
#include <thread>

#include "common/files/hash.h"
#include "common/files/webdav_folder.h"

namespace fs = std::filesystem;

// A neighbour of the file. For one in a WebDAV folder of a file manager it lies on this computer, as in
// "/run/user/1000": such a folder shows a new file only when its server has it, and programs that make and delete locks
// there lose each other's. It is the user's alone, and its locks never held back another computer.
static fs::path lockOf(const fs::path& file) {
    std::error_code reason;
    fs::path name = fs::weakly_canonical(file, reason);
    if (reason) name = file;
    const fs::path mounts = MountsAboveWebDav(name.parent_path());
    if (!mounts.empty()) name = mounts.parent_path() / Xxh64Text(name.native());
    name += ".kavoro-lock";
    return name;
}

// The lock is a hidden file that is never committed: SafeFile lets only one writer have it, and takes away what a
// killed one left. The file itself cannot be locked, because it is replaced and may not exist yet.
bool ChangeLock::take(const fs::path& file, const std::function<bool()>& goOnWaiting) {
    constexpr std::chrono::milliseconds pause(30);
    std::error_code reason;
    const fs::path name = lockOf(file);
    while (!m_held.emplace(name, reason) && reason == std::errc::device_or_resource_busy) {
        if (!goOnWaiting()) return false;
        std::this_thread::sleep_for(pause);
    }
    constexpr mode_t everybody = 0666;  // who may not open it takes it for a leftover; there is nothing in it
    fchmod(m_held->descriptor(), everybody);
    return true;
}
