#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <ctime>
#include <filesystem>
#include <optional>
#include <string>
#include <system_error>

// Nanoseconds since 1970 in UTC; the one unit for times. What lies before 1678 or after 2261 counts as the nearest end.
using FileTime = int64_t;
constexpr FileTime NoTime = INT64_MIN;

FileTime Now();
FileTime ChangeTimeNow();  // what a disk would note for a file that changes now: Now() is some milliseconds ahead of it
FileTime FromUnixTime(int64_t seconds, int64_t nanoseconds = 0);
timespec ToTimespec(FileTime time);  // NoTime: left as it is (UTIME_OMIT)
FileTime WriteTimeOf(const struct stat& status);
FileTime FromStatxTime(const struct statx_timestamp& time);
FileTime BirthTimeOf(const struct statx& status);  // NoTime where the disk keeps none

// 100 ns steps since 1601, as 7-Zip and the exported records have them; 0 is NoTime.
FileTime FromWindowsTime(uint64_t steps);
uint64_t ToWindowsTime(FileTime time);

// DOS date (upper half) and time (lower half): local, two-second steps, by the zone's rules of that day; date 0 is
// NoTime.
constexpr uint32_t FirstDosTime = 1 << 21 | 1 << 16;  // 1980-01-01 00:00, which all earlier times become
FileTime FromDosTime(uint32_t dateAndTime);
uint32_t ToDosTime(FileTime time);
// Mends a time that was taken from local time to UTC by the zone's distance of today in place of that of its own day.
FileTime ByRulesOfItsDay(FileTime time);

bool SetFileTimes(const std::filesystem::path& path, FileTime written, FileTime read, std::error_code& reason);

// Local time; %Y %m %d %H %M %S, and %a as the weekday's name in one character.
std::string FormatDateTimeText(FileTime time, const std::string& format);
std::optional<std::string> FormatDateTimeText(const std::filesystem::path& file, const std::string& format);
