#pragma once

#include "common/archives/placed_bytes.h"

// What the first bytes of a RAR archive tell: nothing where even the names are encrypted.
struct RarVolume {
    bool isVolume = false, isLater = false, isWhole = false;
};
RarVolume ReadRarVolume(Bytes bytes);
