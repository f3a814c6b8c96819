#pragma once

#include <cstdint>

#include "common/files/times.h"

constexpr FileTime WidestZoneShift = 26 * 3600 * int64_t{1'000'000'000};  // how far local times of two zones differ

// Whether the two can be one local time, read in two zones, as exactly as DOS tells it.
constexpr bool IsZoneShift(FileTime later, FileTime earlier) {
    constexpr uint64_t second = 1'000'000'000, dosStep = 2 * second, zoneStep = 15 * 60 * second;
    const uint64_t apart = uint64_t(later) - uint64_t(earlier) + dosStep;
    return apart >= zoneStep && apart <= WidestZoneShift + 2 * dosStep && apart % zoneStep <= 2 * dosStep;
}
