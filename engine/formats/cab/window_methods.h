#pragma once

#include "engine/formats/cab/unpack.h"

// Quantum and LZX, by libmspack. The same as UnpackCabFolder; `type` is the folder's.
CabData UnpackWindowMethod(CabBlockReader& blocks, uint16_t type, uint64_t length,
                           const std::function<bool(std::string_view)>& sink);
