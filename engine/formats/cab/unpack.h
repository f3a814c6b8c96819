#pragma once

#include <functional>
#include <string_view>

#include "engine/formats/cab/blocks.h"

enum class CabData { Good, Stopped, BadChecksum, Damaged, Cut, Unsupported };

// Unpacks the first `length` bytes of a folder. The sink answers false to stop. What it got before the data turned out
// damaged was right. After BadChecksum `blocks` tells of the bad one.
CabData UnpackCabFolder(CabBlockReader& blocks, const CabFolder& folder, uint64_t length,
                        const std::function<bool(std::string_view)>& sink);
