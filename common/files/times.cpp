/*
 * Every conversion here goes through FileTime, nanoseconds since 1970. Times from other units are
 * brought to seconds and a rest and enter by FromUnixTime, which holds them to the range and keeps
 * NoTime apart from real times. On the way out ToTimespec splits them again. Local clock times
 * take one more step through fromLocalTime, whose table of days belongs to its thread and holds
 * only while the zone stays the same. NoTime has its own answer in each direction and is tested
 * before any arithmetic.
 */
#include "common/files/times.h"

#include <fcntl.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <cstdio>

#include "common/files/written_at.h"
#include "common/text/texts.h"

namespace {

constexpr int64_t second = 1'000'000'000;
constexpr int64_t windowsEpoch = 11'644'473'600;  // seconds from 1601 to 1970

// Callers test for NoTime first: ToTimespec gives it 0 seconds, which would come out as 1970.
tm localTime(FileTime time) {
    time_t seconds = ToTimespec(time).tv_sec;
    tm local{};
    localtime_r(&seconds, &local);
    return local;
}

// With -1 mktime finds out by itself whether summer time holds. It also carries fields that are
// out of range, in this copy only.
int64_t seconds(tm local) {
    local.tm_isdst = -1;
    return mktime(&local);
}

// The same as mktime, which takes too long for the entries of a large archive: most days have one distance to UTC, so
// it is asked only once for each day.
int64_t fromLocalTime(const tm& local) {
    struct Day {
        int date = 0;
        int64_t start = 0;
        bool whole = false;  // no clock change in it
    };
    thread_local std::array<Day, 1024> days;
    // Months take 16 values and days 32, so even a damaged DOS date has its own number: 2024-07-15
    // is (124 * 16 + 7) * 32 + 15 = 63727, in slot 239. The same day two years later is 1024
    // further and takes over that slot, hence the comparison.
    const int date = (local.tm_year * 16 + local.tm_mon + 1) * 32 + local.tm_mday;
    Day& day = days[date % days.size()];
    if (day.date != date) {
        tm first = local, last = local;
        first.tm_hour = first.tm_min = first.tm_sec = 0;
        last.tm_hour = 23;
        last.tm_min = last.tm_sec = 59;
        const int64_t start = seconds(first);
        // From 00:00:00 to 23:59:59 an ordinary day has 86399 seconds. One that loses an hour has
        // 82799, and mktime must answer for each time in it.
        day = {date, start, seconds(last) - start == 24 * 3600 - 1};
    }
    // The five bits of a DOS hour reach 31, which leads into another day with rules of its own.
    if (!day.whole || local.tm_hour > 23) return seconds(local);
    return day.start + local.tm_hour * 3600 + local.tm_min * 60 + local.tm_sec;
}

const char* weekday(int day) {
    static const char* const names[][7] = {{"日", "月", "火", "水", "木", "金", "土"},
                                           {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"}};
    return names[GetUiLanguage() ? 0 : 1][day];
}

}  // namespace

FileTime Now() {
    return std::chrono::duration_cast<std::chrono::nanoseconds>(std::chrono::system_clock::now().time_since_epoch())
        .count();
}

FileTime ChangeTimeNow() {
    timespec now{};
    clock_gettime(CLOCK_REALTIME_COARSE, &now);
    return FromUnixTime(now.tv_sec, now.tv_nsec);
}

FileTime FromUnixTime(int64_t seconds, int64_t nanoseconds) {
    int64_t time = 0;
    // A sum that happens to equal NoTime would be taken for a missing time, so it counts as out of
    // range, too.
    if (!__builtin_mul_overflow(seconds, second, &time) && !__builtin_add_overflow(time, nanoseconds, &time) &&
        time != NoTime) {
        return time;
    }
    return seconds < 0 ? NoTime + 1 : INT64_MAX;
}

timespec ToTimespec(FileTime time) {
    if (time == NoTime) return {0, UTIME_OMIT};
    int64_t seconds = time / second, rest = time % second;
    // Division cuts toward zero, but tv_nsec may not be negative: -1 gives 0 and -1 at first, then
    // -1 s and 999'999'999 ns.
    if (rest < 0) {
        rest += second;
        --seconds;
    }
    return {seconds, rest};
}

FileTime WriteTimeOf(const struct stat& status) {
    return FromUnixTime(status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
}

FileTime FromStatxTime(const struct statx_timestamp& time) {
    return FromUnixTime(time.tv_sec, time.tv_nsec);
}

FileTime BirthTimeOf(const struct statx& status) {
    return status.stx_mask & STATX_BTIME ? FromStatxTime(status.stx_btime) : NoTime;
}

FileTime FromWindowsTime(uint64_t steps) {
    if (steps == 0) return NoTime;
    // Dividing before the epoch is taken off keeps even UINT64_MAX within int64_t; FromUnixTime
    // then cuts it to the end of the range.
    return FromUnixTime(static_cast<int64_t>(steps / 10'000'000) - windowsEpoch,
                        static_cast<int64_t>(steps % 10'000'000) * 100);
}

uint64_t ToWindowsTime(FileTime time) {
    if (time == NoTime) return 0;
    const timespec parts = ToTimespec(time);
    // No FileTime lies before 1677, so the sum of seconds is positive.
    return static_cast<uint64_t>(parts.tv_sec + windowsEpoch) * 10'000'000 + parts.tv_nsec / 100;
}

// For example, 0x58EF6001 is 2024-07-15 12:00:02: year 44 after 1980, month 7, day 15, hour 12,
// and 1 for two seconds.
FileTime FromDosTime(uint32_t value) {
    if (value >> 16 == 0) return NoTime;
    tm local{};
    local.tm_year = static_cast<int>(value >> 25) + 80;
    local.tm_mon = static_cast<int>(value >> 21 & 15) - 1;
    local.tm_mday = static_cast<int>(value >> 16 & 31);
    local.tm_hour = static_cast<int>(value >> 11 & 31);
    local.tm_min = static_cast<int>(value >> 5 & 63);
    local.tm_sec = static_cast<int>(value & 31) * 2;
    return FromUnixTime(fromLocalTime(local));
}

uint32_t ToDosTime(FileTime time) {
    if (time == NoTime) return 0;
    const tm local = localTime(time);
    if (local.tm_year < 80) return FirstDosTime;
    // Seven bits for the year end at 1980 + 127 = 2107, which is 207 in tm_year. Later times
    // become the last moment of that year, 23:59:58.
    if (local.tm_year > 207) return 127u << 25 | 12 << 21 | 31 << 16 | 23 << 11 | 59 << 5 | 29;
    return static_cast<uint32_t>(local.tm_year - 80) << 25 | (local.tm_mon + 1) << 21 | local.tm_mday << 16 |
           local.tm_hour << 11 | local.tm_min << 5 | local.tm_sec / 2;
}

FileTime ByRulesOfItsDay(FileTime time) {
    if (time == NoTime) return time;
    const tm today = localTime(FromUnixTime(::time(nullptr)));
    const timespec parts = ToTimespec(time);
    // Today's distance is added back to regain the clock time that was meant. With -4 h today, a
    // winter noon in New York that was stored as 16:00 UTC is 12:00 again, and by its own day's
    // rules becomes 17:00 UTC.
    const time_t clock = parts.tv_sec + today.tm_gmtoff;
    tm local{};
    gmtime_r(&clock, &local);
    return FromUnixTime(fromLocalTime(local), parts.tv_nsec);
}

bool SetFileTimes(const std::filesystem::path& path, FileTime written, FileTime read, std::error_code& reason) {
    std::array times = WrittenAt(written);
    // WrittenAt's own choice for the time of reading stays only where a time of writing comes
    // alone. When both are NoTime, both are left as they are.
    if (read != NoTime || written == NoTime) times[0] = ToTimespec(read);
    reason.clear();
    if (utimensat(AT_FDCWD, path.c_str(), times.data(), AT_SYMLINK_NOFOLLOW) != 0)
        reason = {errno, std::generic_category()};
    return !reason;
}

std::string FormatDateTimeText(FileTime time, const std::string& format) {
    if (time == NoTime) return {};
    const tm local = localTime(time);
    std::string result;
    for (size_t i = 0; i < format.size(); ++i) {
        // A percent sign at the very end has no letter after it and is copied.
        if (format[i] != '%' || i + 1 == format.size()) {
            result += format[i];
            continue;
        }
        const auto twoDigits = [&](int value) {
            result += static_cast<char>('0' + value / 10);
            result += static_cast<char>('0' + value % 10);
        };
        switch (format[++i]) {
            case 'Y':
                result += std::to_string(local.tm_year + 1900);
                break;
            case 'm':
                twoDigits(local.tm_mon + 1);
                break;
            case 'd':
                twoDigits(local.tm_mday);
                break;
            case 'H':
                twoDigits(local.tm_hour);
                break;
            case 'M':
                twoDigits(local.tm_min);
                break;
            case 'S':
                twoDigits(local.tm_sec);
                break;
            case 'a':
                result += weekday(local.tm_wday);
                break;
            case '%':
                result += '%';
                break;
            default:
                result += '%', result += format[i];
        }
    }
    return result;
}

std::optional<std::string> FormatDateTimeText(const std::filesystem::path& file, const std::string& format) {
    struct stat status = {};
    if (stat(file.c_str(), &status) != 0) return std::nullopt;
    return FormatDateTimeText(WriteTimeOf(status), format);
}
