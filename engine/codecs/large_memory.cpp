/*
 * Takes memory from posix_memalign, aligned to a large page from LargePage bytes on, and to the
 * ordinary greatest alignment below.
 */
#include "engine/codecs/large_memory.h"

#include <sys/mman.h>

#include <new>

void* AllocateLarge(size_t bytes) {
    const bool isLarge = bytes >= LargePage;
    void* memory = nullptr;
    if (posix_memalign(&memory, isLarge ? LargePage : alignof(std::max_align_t), bytes) != 0) throw std::bad_alloc();
    if (isLarge) madvise(memory, bytes, MADV_HUGEPAGE);  // only a wish
    return memory;
}
