#pragma once

#include <cstddef>
#include <cstdlib>
#include <memory>

// Memory for megabytes that are written soon. The system hands it out in large pages where it can: taking small ones
// one by one costs as much as inflating their contents. What is never written costs nothing.
constexpr size_t LargePage = 2 << 20;

struct FreeMemory {
    void operator()(void* memory) const { std::free(memory); }
};
template <typename Item>
using LargeMemory = std::unique_ptr<Item[], FreeMemory>;

void* AllocateLarge(size_t bytes);  // not set; throws std::bad_alloc

template <typename Item>
LargeMemory<Item> MakeLargeMemory(size_t count) {
    return LargeMemory<Item>(static_cast<Item*>(AllocateLarge(count * sizeof(Item))));
}
