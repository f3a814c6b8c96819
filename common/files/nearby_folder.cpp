#include "common/files/nearby_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>

#include "common/files/folders.h"
#include "common/files/safe_file.h"

namespace fs = std::filesystem;

// False when another one has the folder. Some disks know no locks.
bool NearbyFolder::take() {
    lock.reset(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (lock && flock(lock.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) lock.reset();
    return static_cast<bool>(lock);
}

NearbyFolder::NearbyFolder(const fs::path& target, std::error_code& reason)
    : path(PartPath(target.string() + ".new")), note(path) {
    reason.clear();
    if (take()) RemoveFolderTree(path, reason);  // a killed run left it
    lock.reset();
    if (reason) return;
    const bool isMade = mkdir(path.c_str(), 0700) == 0;
    if (!isMade && errno != EEXIST)
        reason = {errno, std::generic_category()};
    else if (!isMade || !take())
        reason = std::make_error_code(std::errc::device_or_resource_busy);
}

NearbyFolder::~NearbyFolder() {
    std::error_code ignored;
    if (lock) RemoveFolderTree(path, ignored);
}
