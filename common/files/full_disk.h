#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <system_error>

#include "common/base/descriptor.h"
#include "common/base/last_error.h"

// Whether the disk has taken all that was written. Shares in a network and disks with a quota may tell only when a file
// is closed that they are full; here it stays open.
inline bool HasTakenAll(int descriptor, std::error_code& reason) {
    const int second = dup(descriptor);
    if (second >= 0 && (close(second) == 0 || errno == EINTR)) return true;
    reason = lastError();
    return false;
}

// Puts on the disk of that folder whatever was written there. False also when the disk is gone.
inline bool FlushDiskOf(const std::filesystem::path& folder) {
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return opened && syncfs(opened.get()) == 0;
}
