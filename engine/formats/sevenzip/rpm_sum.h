#pragma once

// An RPM package begins with 96 bytes that nobody needs any more. Two headers follow, the first one filled up to a
// multiple of 8 bytes, then the packed files. Numbers have their highest byte first. A header:
//
//    0   4  8E AD E8 01
//    8   4  number of fields
//   12   4  size of their data
//   16      for each field: its number, kind, place in the data and count, 4 bytes each
//           the data

#include "engine/formats/sevenzip/streams.h"
#include "engine/frontend/run.h"

namespace sz {

// False when the packed files have another SHA-256 than the package tells. Older ones tell none.
bool HasRpmSum(FileReader& package, EngineRun& run);

}  // namespace sz
