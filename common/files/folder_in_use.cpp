/*
 * Uses flock as a mark on open folders: those who use one share the lock, and whoever asks tries
 * to get it alone, without waiting.
 */
#include "common/files/folder_in_use.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

#include "common/base/descriptor.h"

void MarkInUse(int folder) {
    flock(folder, LOCK_SH | LOCK_NB);  // where a disk knows no locks, nobody sees the mark
}

bool IsInUse(int folder) {
    return flock(folder, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

void RemoveUnusedFolder(const std::filesystem::path& folder) {
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    // The question leaves the lock with this descriptor, so nobody can mark the folder before
    // rmdir, which refuses one that isn't empty.
    if (opened && !IsInUse(opened.get())) rmdir(folder.c_str());
}
