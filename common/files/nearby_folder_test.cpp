#include "common/files/nearby_folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <fstream>

#include "common/files/safe_file.h"
#include "common/testing/refused_call.h"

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

// As on a disk that gives new folders to somebody else, or when too many files are open. Whoever takes that for another
// run tries the next name, and the next, and leaves a folder each time.
TEST(NearbyFolder, OneThatCannotBeOpenedIsNoBusyOne) {
    const fs::path target = fs::temp_directory_path() / "b.zip";
    constexpr unsigned asFolder = O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
    std::optional<NearbyFolder> folder;
    std::error_code reason;
    RunWithRefusedCall(
        SYS_openat, EACCES,
        [&] {
            EXPECT_TRUE(ClaimFreeName(
                target, [] { return false; }, folder, reason));
        },
        asFolder);
    EXPECT_EQ(reason, std::errc::permission_denied);
    ASSERT_TRUE(folder);
    EXPECT_FALSE(fs::exists(folder->path));
}
