#include "common/files/nearby_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>

#include "common/files/folders.h"
#include "common/files/safe_file.h"

namespace fs = std::filesystem;

NearbyFolder::NearbyFolder(const fs::path& target, std::error_code& reason) : path(PartPath(target.string() + ".new")) {
    const auto take = [this] {
        lock.reset(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (lock && flock(lock.get(), LOCK_EX | LOCK_NB) != 0) lock.reset();
    };
    if (take(); lock && !RemoveFolderTree(path, reason)) lock.reset();
    if (reason) return;
    if (mkdir(path.c_str(), 0700) == 0) {
        take();
    } else if (errno != EEXIST) {
        reason = {errno, std::generic_category()};
        return;
    } else {
        lock.reset();
    }
    if (!lock) reason = std::make_error_code(std::errc::device_or_resource_busy);
}

NearbyFolder::~NearbyFolder() {
    std::error_code ignored;
    if (lock) RemoveFolderTree(path, ignored);
}
