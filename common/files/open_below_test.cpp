/*
 * Runs the same checks twice, with openat2 and with that call refused, so that both ways of
 * opening must keep to the same borders. The checks build a folder with links beside an outside
 * one, and look at what opens and what was made.
 */
#include "common/files/open_below.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <fstream>

#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/testing/refused_call.h"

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
    // Each of these passes a link or has a part "..", or starts at the root. "harmless" stays
    // inside and fails all the same, since no link is followed.
    for (const char* path : {"link/x", "link", "dangling", "harmless/x", "../outside/x", "real/../../outside/x", "..",
                             "/tmp/x", "link/deep/er/x"}) {
        EXPECT_FALSE(OpenFolderBelow(outer.get(), path, MissingFolders::Make, reason)) << path;
        EXPECT_TRUE(reason) << path;
    }
    // Make must not have left a folder behind a link before it failed.
    EXPECT_TRUE(fs::is_empty(outside));
    EXPECT_TRUE(fs::is_empty(folder / "real"));

    EXPECT_TRUE(OpenFolderBelow(outer.get(), "", MissingFolders::Refuse, reason));
    EXPECT_FALSE(OpenFolderBelow(outer.get(), "new/er", MissingFolders::Refuse, reason));
    EXPECT_TRUE(OpenFolderBelow(outer.get(), "new/er/", MissingFolders::Make, reason)) << reason.message();
    EXPECT_TRUE(fs::is_directory(folder / "new/er"));

    std::ofstream(outside / "secret") << "x";
    fs::create_symlink(outside / "secret", folder / "file");
    const std::string named = folder / "link/secret", found = folder / "file";
    EXPECT_TRUE(OpenFoundFile(named, std::string::npos, reason)) << reason.message();
    // The followed bytes end with "link", so it may lead outside. In the next call they end before
    // it, and the same path fails.
    EXPECT_TRUE(OpenFoundFile(named, (folder / "link").native().size(), reason)) << reason.message();
    EXPECT_FALSE(OpenFoundFile(named, folder.native().size(), reason));
    EXPECT_FALSE(OpenFoundFile(found, folder.native().size(), reason));
    // Asked for a link in the last part only: openByParts gets ENOTDIR for one further up.
    EXPECT_EQ(reason, std::errc::too_many_symbolic_link_levels);
    EXPECT_TRUE(OpenFoundFile(outside / "secret", 0, reason)) << reason.message();
    EXPECT_TRUE(OpenFoundFile(named.substr(0, named.rfind('/') + 1), (folder / "link").native().size(), reason));
}

TEST(OpenBelow, StaysInside) {
    staysInside();
}

TEST(OpenBelow, StaysInsideInASandboxWithoutTheCall) {
    RunWithRefusedCall(SYS_openat2, ENOSYS, staysInside);
}

}  // namespace
