#include "common/base/places.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

namespace fs = std::filesystem;

TEST(Places, TheRuntimeFolderIsTheUsersOwn) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's folder";
    const fs::path given = getenv("XDG_RUNTIME_DIR"), ours = given / "kavoro";
    EXPECT_EQ(UserFolder(UserPlace::Runtime), ours);
    for (const fs::path& folder : {ours, given}) {  // the second as plain "su" leaves it
        EXPECT_EQ(chown(folder.c_str(), 12345, 12345), 0);
        EXPECT_EQ(UserFolder(UserPlace::Runtime), UserFolder(UserPlace::Cache) / "run");
        fs::remove(ours);
    }
    EXPECT_FALSE(fs::exists(ours)) << "nothing that the other user could not write";
    EXPECT_EQ(chown(given.c_str(), geteuid(), getegid()), 0);
}
