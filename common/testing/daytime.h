#pragma once

#include <cstdlib>
#include <ctime>

// For tests that know today's date: takes them, and the programs that they start, to where it is day, so that no
// midnight passes meanwhile.
inline void LiveByDay() {
    constexpr int secondsPerHour = 3600, hoursPerDay = 24, noon = 12;
    const bool isMorning = std::time(nullptr) / secondsPerHour % hoursPerDay < noon;  // in Greenwich
    setenv("TZ", isMorning ? "DAY-6" : "DAY+6", 1);
    tzset();
}
