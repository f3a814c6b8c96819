#include "common/files/nearby_folder.h"

#include <gtest/gtest.h>

#include <fstream>

#include "common/files/safe_file.h"

namespace fs = std::filesystem;

TEST(NearbyFolder, OneForEachTarget) {
    const fs::path target = fs::temp_directory_path() / "a.zip";
    fs::path path;
    std::error_code reason;
    {
        const NearbyFolder first(target, reason);
        ASSERT_FALSE(reason) << reason.message();
        EXPECT_EQ(first.path.parent_path(), target.parent_path());
        EXPECT_TRUE(IsPartFile((path = first.path).native()));
        const NearbyFolder second(target, reason);
        EXPECT_EQ(reason, std::errc::device_or_resource_busy);
    }
    EXPECT_FALSE(fs::exists(path));
    fs::create_directory(path);  // as a killed run leaves it
    std::ofstream(path / "old") << "x";
    const NearbyFolder next(target, reason);
    EXPECT_FALSE(reason) << reason.message();
    EXPECT_TRUE(fs::is_empty(path));
}
