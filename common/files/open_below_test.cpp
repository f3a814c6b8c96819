#include "common/files/open_below.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <cstddef>

#include "common/files/folders.h"
#include "common/files/work_folders.h"

namespace fs = std::filesystem;

namespace {

void staysInside() {
    std::error_code reason;
    const fs::path top = CreateTempWorkFolder("stage", reason), folder = top / "inside", outside = top / "outside";
    fs::create_directories(folder / "real");
    fs::create_directory(outside);
    fs::create_symlink(outside, folder / "link");
    fs::create_symlink(outside / "new", folder / "dangling");
    fs::create_symlink("real", folder / "harmless");

    const Descriptor outer(open(folder.c_str(), O_PATH | O_DIRECTORY));
    for (const char* path : {"link/x", "link", "dangling", "harmless/x", "../outside/x", "real/../../outside/x", "..",
                             "/tmp/x", "link/deep/er/x"}) {
        EXPECT_FALSE(OpenFolderBelow(outer.get(), path, MissingFolders::Make, reason)) << path;
        EXPECT_TRUE(reason) << path;
    }
    EXPECT_TRUE(fs::is_empty(outside));
    EXPECT_TRUE(fs::is_empty(folder / "real"));

    EXPECT_TRUE(OpenFolderBelow(outer.get(), "", MissingFolders::Refuse, reason));
    EXPECT_FALSE(OpenFolderBelow(outer.get(), "new/er", MissingFolders::Refuse, reason));
    EXPECT_TRUE(OpenFolderBelow(outer.get(), "new/er/", MissingFolders::Make, reason)) << reason.message();
    EXPECT_TRUE(fs::is_directory(folder / "new/er"));
}

bool refuseOpenat2() {
    sock_filter rules[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_openat2, 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog program{std::size(rules), rules};
    return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

TEST(OpenBelow, StaysInside) {
    staysInside();
}

TEST(OpenBelow, StaysInsideInASandboxWithoutTheCall) {
    const pid_t child = fork();
    if (child == 0) {
        if (!refuseOpenat2()) _exit(2);
        staysInside();
        _exit(testing::Test::HasFailure());
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFEXITED(status));
    EXPECT_EQ(WEXITSTATUS(status), 0);
}

}  // namespace
