#pragma once

#include <cstdint>

// Whether a file of that size may be what a power cut leaves of one that had so many bytes up to half a minute before:
// it has its time already, but only the contents that the disk had by then, which are whole pages of memory, or none.
constexpr bool MayBeCutShort(int64_t size, int64_t whole) {
    constexpr int64_t pageSize = 4096;
    return size < whole && size % pageSize == 0;
}
