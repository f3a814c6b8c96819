#pragma once

#include <cstdint>

// What the update module, freshkit.so, exports for updates.

#define FRESHKIT_EXPORT extern "C" __attribute__((visibility("default")))

FRESHKIT_EXPORT uint16_t FreshkitGetVersion();
