/*
 * Checks where UserFolder puts a user's folders and what it may create there, using real folders,
 * real owners and the variables of the environment. Two of the tests hand a folder to another user
 * id, which needs root, so they are skipped for anybody else. All take HOME or XDG_RUNTIME_DIR as
 * the environment gives it and change things below it.
 */
#include "common/base/places.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "common/testing/refused_call.h"

namespace fs = std::filesystem;

TEST(Places, TheRuntimeFolderIsTheUsersOwn) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's folder";
    const fs::path given = getenv("XDG_RUNTIME_DIR"), ours = given / "kavoro";
    EXPECT_EQ(UserFolder(UserPlace::Runtime), ours);
    // The first round gives away only the kavoro folder, the second the runtime folder around it.
    // Either must be enough to send the answer to "run" in the cache folder.
    for (const fs::path& folder : {ours, given}) {  // the second as plain "su" leaves it
        EXPECT_EQ(chown(folder.c_str(), 12345, 12345), 0);
        EXPECT_EQ(UserFolder(UserPlace::Runtime), UserFolder(UserPlace::Cache) / "run");
        fs::remove(ours);
    }
    EXPECT_FALSE(fs::exists(ours)) << "nothing that the other user could not write";
    EXPECT_EQ(chown(given.c_str(), geteuid(), getegid()), 0);
}

TEST(Places, RootMakesNothingInAUsersHome) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's folder";
    const fs::path home = fs::path(getenv("HOME")), settings = home / ".config/kavoro";
    for (const char* variable : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"}) unsetenv(variable);
    // The settings exist before the home changes hands, so they are still found there although
    // mkdir is refused. Data and cache have no folder yet and have to come from elsewhere.
    fs::create_directories(settings);
    ASSERT_EQ(chown(home.c_str(), 12345, 12345), 0);
    RunWithRefusedCall(SYS_mkdir, EPERM, [&] {  // his own home stays as it is, too
        EXPECT_EQ(UserFolder(UserPlace::Config), settings);
        for (const UserPlace place : {UserPlace::Data, UserPlace::Cache})
            EXPECT_FALSE(UserFolder(place).native().starts_with(home.native()));
    });
}

TEST(Places, AFolderThatAllProgramsShareIsMadeForItsUserAlone) {
    const fs::path home = getenv("HOME");
    for (const char* variable : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"}) unsetenv(variable);
    for (const UserPlace place : {UserPlace::Config, UserPlace::Data, UserPlace::Cache}) {
        // Asking for the place makes it, and the parent on the way: for ~/.config/kavoro that is
        // ~/.config, which has to get mode 0700.
        const fs::path shared = UserFolder(place).parent_path();
        ASSERT_TRUE(shared.native().starts_with(home.native()));
        EXPECT_EQ(fs::status(shared).permissions(), fs::perms::owner_all) << shared;
    }
}
