#include "common/files/nearby_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "common/files/folders.h"
#include "common/files/safe_file.h"

namespace fs = std::filesystem;

// False when another one has the folder. Some disks know no locks.
bool NearbyFolder::take() {
    m_lock.reset(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (m_lock && flock(m_lock.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) m_lock.reset();
    return static_cast<bool>(m_lock);
}

NearbyFolder::NearbyFolder(const fs::path& target, std::error_code& reason)
    : path(PartPath(target.string() + ".new")), m_note(path) {
    reason.clear();
    if (take()) RemoveFolderTree(path, reason);  // a killed run left it
    m_lock.reset();
    if (reason) return;
    const bool isMade = mkdir(path.c_str(), 0700) == 0;
    if (isMade && take()) return;
    const int trouble = errno;
    // Another run may have taken the new one for a leftover. Then it is locked, or gone.
    const bool isOthers = isMade ? trouble == EWOULDBLOCK || trouble == ENOENT : trouble == EEXIST;
    reason = {isOthers ? EBUSY : trouble, std::generic_category()};
    if (isMade && !isOthers) rmdir(path.c_str());
}

NearbyFolder::~NearbyFolder() {
    std::error_code ignored;
    if (m_lock) RemoveFolderTree(path, ignored);
}

bool ClaimFreeName(const fs::path& target, const std::function<bool()>& isThere, std::optional<NearbyFolder>& folder,
                   std::error_code& reason) {
    if (isThere()) return false;
    folder.emplace(target, reason);
    const bool isClaimed = reason == std::errc::device_or_resource_busy;
    if (!isClaimed && !isThere()) return true;
    folder.reset();
    reason.clear();
    return false;
}
