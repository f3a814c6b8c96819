/*
 * These tests take times into each unit and back, under fixed zones and at the ends of the ranges,
 * and then set them on a real file. The zone is set for the whole process, so the expected local
 * times depend on which one was set last.
 */
#include "common/files/times.h"

#include <cstdlib>
#include <thread>

#include "common/testing/folder_test.h"

namespace {

uint32_t dos(int year, int month, int day, int hour, int minute, int second) {
    return static_cast<uint32_t>(year - 1980) << 25 | month << 21 | day << 16 | hour << 11 | minute << 5 | second / 2;
}

TEST(Times, DosTimesFollowTheZonesRulesOfThatDay) {
    setenv("TZ", "EST5EDT,M3.2.0,M11.1.0", 1);
    tzset();
    const std::pair<uint32_t, int64_t> cases[] = {
        {dos(2024, 1, 15, 12, 0, 2), 1705338002},   // winter
        {dos(2024, 7, 15, 12, 0, 2), 1721059202},   // summer
        {dos(2024, 3, 10, 1, 59, 58), 1710053998},  // the last moment before the clock goes forward
        {dos(2024, 3, 10, 3, 0, 0), 1710054000},   {dos(2024, 2, 29, 23, 59, 58), 1709269198},
        {dos(2107, 12, 31, 0, 0, 0), 4354750800},
    };
    std::thread([&] {  // each thread remembers the days it has met, so this one begins with the new zone
        // The first pass fills the table of days, the second reads from it. 2024-03-10 has 23
        // hours here and goes through mktime each time.
        for (int pass = 0; pass < 2; ++pass) {
            for (const auto& [value, seconds] : cases) {
                EXPECT_EQ(FromDosTime(value), FromUnixTime(seconds)) << seconds;
                EXPECT_EQ(ToDosTime(FromUnixTime(seconds)), value) << seconds;
            }
        }
    })
        .join();
    setenv("TZ", "Asia/Tokyo", 1);
    tzset();
    // Only the lower half is set, so there is a time without a date.
    EXPECT_EQ(FromDosTime(0x1234), NoTime);
    EXPECT_EQ(ToDosTime(FromUnixTime(0)), dos(1980, 1, 1, 0, 0, 0));
}

TEST(Times, OtherUnitsAndTheirEnds) {
    EXPECT_EQ(FromWindowsTime(0), NoTime);
    EXPECT_EQ(FromWindowsTime(116444736000000001), 100);
    EXPECT_EQ(ToWindowsTime(-100), 116444735999999999u);
    // One step after 1601 lies long before 1678 and becomes the earliest time that is not NoTime.
    EXPECT_EQ(FromWindowsTime(1), NoTime + 1);
    EXPECT_EQ(FromWindowsTime(UINT64_MAX), INT64_MAX);
    EXPECT_EQ(ToTimespec(-1).tv_sec, -1);
    EXPECT_EQ(ToTimespec(-1).tv_nsec, 999'999'999);
    // The moment is 04:59:58 UTC on March 1, and Tokyo is nine hours ahead.
    EXPECT_EQ(FormatDateTimeText(FromUnixTime(1709269198), "%Y-%m-%d %H:%M:%S %a %%"), "2024-03-01 13:59:58 金 %");
}

class FileTimes : public FolderTest {};

// Many disks outside the kernel pass over a time of writing that comes without one of reading.
TEST_F(FileTimes, AreGivenTogether) {
    const FileTime old = FromUnixTime(1), written = FromUnixTime(2);
    const std::filesystem::path file = folder / "file";
    write(file, "");
    std::error_code reason;
    struct stat status = {};
    ASSERT_TRUE(SetFileTimes(file, old, old, reason) && SetFileTimes(file, written, NoTime, reason));
    ASSERT_EQ(stat(file.c_str(), &status), 0);
    EXPECT_EQ(WriteTimeOf(status), written);
    // The first call had set the time of reading to 1, so a later one shows that the second call
    // has renewed it along with the time of writing.
    EXPECT_GT(status.st_atim.tv_sec, 2);
    ASSERT_TRUE(SetFileTimes(file, NoTime, old, reason));
    ASSERT_EQ(stat(file.c_str(), &status), 0);
    EXPECT_EQ(WriteTimeOf(status), written);
}

}  // namespace
