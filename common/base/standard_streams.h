#pragma once

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

// For the beginning of main(). Where somebody has started the program with a standard stream closed, the next file that
// is opened would get its number: messages would be written into it, and answers read from it.
inline void OpenStandardStreams() {
    for (int stream = STDIN_FILENO; stream <= STDERR_FILENO; ++stream) {
        if (fcntl(stream, F_GETFD) >= 0) continue;
        // Each takes the lowest free number. A chroot may have no devices: there an empty file in memory does the same.
        if (open("/dev/null", O_RDWR) < 0) memfd_create("null", 0);
    }
}
