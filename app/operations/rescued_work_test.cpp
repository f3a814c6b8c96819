/*
 * Checks that an archive left under its placeholder name by an ended run is renamed after its kind
 * and its last change.
 */
#include "app/operations/rescued_work.h"

#include <gtest/gtest.h>

#include "common/files/times.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

using RescuedWork = FolderTest;

TEST_F(RescuedWork, ANamelessArchiveSaysWhatAndFromWhenItIs) {
    std::error_code reason;
    write(folder / "a.txt", "text");
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && 7z a b.7z a.txt > /dev/null").c_str()), 0);
    // As a killed run leaves it: without its lock.
    const fs::path dead = folder.parent_path().parent_path() / "dead/new-1";
    fs::create_directories(dead);
    fs::rename(folder / "b.7z", dead / "$NEWARCHIVE$.TMP");
    // This is 2001-09-09 01:46:40 UTC, and 10:46 in Japan, whose time the expected name has. Its
    // ".7z" comes from the contents, as the file ends in ".TMP".
    SetFileTimes(dead / "$NEWARCHIVE$.TMP", FromUnixTime(1'000'000'000), NoTime, reason);
    const std::vector<fs::path> rescued = RescueLeftWork({});
    ASSERT_EQ(rescued.size(), 1u);
    EXPECT_EQ(rescued[0].filename(), "保存されていない書庫 2001-09-09 10.46.7z");
    EXPECT_TRUE(IsThere(rescued[0]));
}
