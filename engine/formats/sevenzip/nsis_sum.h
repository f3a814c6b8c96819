#pragma once

// The data of an NSIS installer stand behind its program. Numbers are little-endian.
//
//    0   4  flags: 4 there is no sum
//    4  16  EF BE AD DE "NullsoftInst"
//   20   4  length of the unpacked header
//   24   4  length of all data, from here on, with the sum that ends them

#include "engine/frontend/run.h"

namespace sz {

// False when the installer has another CRC-32 than it tells; it would refuse to start. Its single files have no sums.
// `begin` is where the data stand in the file.
bool HasNsisSum(const std::string& path, uint64_t begin, EngineRun& run);

}  // namespace sz
