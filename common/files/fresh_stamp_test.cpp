#include "common/files/fresh_stamp.h"

#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <optional>

#include "common/testing/folder_test.h"
#include "common/testing/pretended_disk.h"

static std::optional<uint64_t> sizeOnServer;

// Takes the place of the system's function and answers what a Windows share is asked.
extern "C" int ioctl(int file, unsigned long request, ...) noexcept {
    va_list arguments;
    va_start(arguments, request);
    char* const argument = va_arg(arguments, char*);
    va_end(arguments);
    constexpr size_t sizeAt = 32;  // behind the question and the allocated size
    if (!sizeOnServer || _IOC_TYPE(request) != 0xCF)
        return static_cast<int>(syscall(SYS_ioctl, file, request, argument));
    memcpy(argument + sizeAt, &*sizeOnServer, sizeof *sizeOnServer);
    return 0;
}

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

// The kernel tells of the old one as long as that is open.
TEST_F(FreshStamps, AnotherMachineMayReplaceAnOpenFileOnAShare) {
    const std::filesystem::path file = folder / "a.zip";
    std::ofstream(file) << "old";
    const FileStamp before = FreshFileStamp(file);
    pretendedDisk = SMB2_SUPER_MAGIC;
    EXPECT_TRUE(IsFileUnchanged(file, before));  // by a server that does not answer
    sizeOnServer = 3;
    EXPECT_TRUE(IsFileUnchanged(file, before));
    sizeOnServer = 5;
    EXPECT_FALSE(IsFileUnchanged(file, before));
    sizeOnServer.reset();
    pretendedDisk = 0;
}
