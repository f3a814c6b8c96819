#pragma once

#include <fcntl.h>
#include <sys/file.h>

// Locks the open file for this program alone. False: another one has it, or the disk knows no locks. What a machine has
// locked that gets this disk over the network shows here only as a lock of the other kind.
inline bool LockAlone(int file) {
    struct flock others = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
    if (fcntl(file, F_GETLK, &others) == 0 && others.l_type != F_UNLCK) return false;
    return flock(file, LOCK_EX | LOCK_NB) == 0;
}
