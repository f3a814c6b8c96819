// The engine asks Linux for large pages here. A self-extractor needs little, and may run on Windows.

#include "engine/codecs/large_memory.h"

#include <new>

void* AllocateLarge(size_t bytes) {
    void* const memory = std::malloc(bytes);
    if (!memory) throw std::bad_alloc();
    return memory;
}
