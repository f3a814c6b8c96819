/*
 * Closes two standard streams in a forked child, since the test's own process still needs them,
 * and lets the exit code tell whether OpenStandardStreams filled the gaps.
 */
#include "common/base/standard_streams.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/wait.h>

TEST(StandardStreams, NoFileTakesThePlaceOfAClosedStandardStream) {
    constexpr int mayNot = 2;
    const char* const withoutDevices = "/usr";  // as many a chroot
    for (const bool hasDevices : {true, false}) {
        const pid_t child = fork();
        if (child == 0) {
            // Root may chroot at once; others first need a user namespace of their own.
            if (!hasDevices && chroot(withoutDevices) != 0 &&
                (unshare(CLONE_NEWUSER) != 0 || chroot(withoutDevices) != 0))
                _exit(mayNot);
            close(STDIN_FILENO);
            close(STDERR_FILENO);
            OpenStandardStreams();
            char byte = 0;
            const bool isQuiet = read(STDIN_FILENO, &byte, 1) == 0 && write(STDERR_FILENO, "x", 1) == 1;
            // A new file gets the lowest free number, so one above 2 proves that 0, 1 and 2 are
            // all taken.
            _exit(isQuiet && open("/", O_RDONLY) > STDERR_FILENO ? 0 : 1);
        }
        int status = -1;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        if (WIFEXITED(status) && WEXITSTATUS(status) == mayNot) GTEST_SKIP() << "no user namespaces here";
        EXPECT_EQ(status, 0) << hasDevices;
    }
}
