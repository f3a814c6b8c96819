#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <csignal>

#include "common/files/nearby_folder.h"
#include "common/files/safe_file.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

using Unfinished = FolderTest;

TEST_F(Unfinished, TheNextStartRemovesWhatAKilledRunLeftBesideTheUsersFiles) {
    const pid_t writer = fork();
    if (writer == 0) {
        std::error_code reason;
        SafeFile(folder / "finished", reason).commit(reason);
        SafeFile file(folder / "file", reason);
        file.write("half", reason);
        const NearbyFolder nearby(folder / "archive.zip", reason);
        write(nearby.path / "part.1", "half");
        raise(SIGKILL);
    }
    waitpid(writer, nullptr, 0);
    const auto count = [&] { return std::distance(fs::directory_iterator(folder), {}); };
    ASSERT_EQ(count(), 3);
    std::error_code reason;
    const SafeFile busy(folder / "file", reason);  // somebody has begun anew
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_TRUE(IsThere(busy.path()));
    EXPECT_EQ(count(), 2);
}

TEST_F(Unfinished, AnotherUsersFileBlocksNoName) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's file";
    fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);  // as /tmp is
    const fs::path planted = PartPath(folder / "file");
    write(planted, "planted");
    EXPECT_EQ(chown(planted.c_str(), 12345, 12345), 0);
    std::error_code reason;
    SafeFile file(folder / "file", reason);
    EXPECT_TRUE(IsPartFile(file.path().native()));
    EXPECT_NE(file.path(), planted);
    EXPECT_TRUE(file.write("text", reason) && file.commit(reason)) << reason.message();
    EXPECT_EQ(read(planted), "planted");
}
