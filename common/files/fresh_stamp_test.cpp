#include "common/files/fresh_stamp.h"

#include <gtest/gtest.h>
#include <linux/magic.h>

#include <filesystem>
#include <fstream>

#include "common/testing/folder_test.h"
#include "common/testing/pretended_disk.h"

using FreshStamps = FolderTest;

// The server of a Windows share tells another time once it has closed the file.
TEST_F(FreshStamps, AShareMayTellTheTimeOfTheLastWriteLater) {
    using namespace std::chrono_literals;
    const std::filesystem::path file = folder / "a.zip";
    std::ofstream(file) << "old";
    const FileStamp before = FreshFileStamp(file);
    const auto written = last_write_time(file);
    const auto isUnchanged = [&](auto later, unsigned disk) {
        last_write_time(file, written + later);
        pretendedDisk = disk;
        const bool answer = IsFileUnchanged(file, before);
        pretendedDisk = 0;
        return answer;
    };
    EXPECT_TRUE(isUnchanged(0s, 0));
    EXPECT_FALSE(isUnchanged(1s, 0));
    EXPECT_TRUE(isUnchanged(1s, SMB2_SUPER_MAGIC));
    EXPECT_FALSE(isUnchanged(1min, SMB2_SUPER_MAGIC));
    EXPECT_FALSE(isUnchanged(-1s, SMB2_SUPER_MAGIC));
    std::ofstream(file, std::ios::app) << "er";
    EXPECT_FALSE(isUnchanged(1s, SMB2_SUPER_MAGIC));
    std::filesystem::remove(file);
    EXPECT_FALSE(IsFileUnchanged(file, before));
}
