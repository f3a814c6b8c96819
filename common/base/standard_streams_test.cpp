#include "common/base/standard_streams.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

TEST(StandardStreams, NoFileTakesThePlaceOfAClosedStandardStream) {
    const pid_t child = fork();
    if (child == 0) {
        close(STDIN_FILENO);
        close(STDERR_FILENO);
        OpenStandardStreams();
        char byte = 0;
        const bool isQuiet = read(STDIN_FILENO, &byte, 1) == 0 && write(STDERR_FILENO, "x", 1) == 1;
        _exit(isQuiet && open("/dev/null", O_RDONLY) > STDERR_FILENO ? 0 : 1);
    }
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}
