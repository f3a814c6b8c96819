#pragma once

#include <cstdint>
#include <memory>

#include "engine/codecs/stream.h"

// ZIP's method 98, PPMd variant I. The 7-Zip engine library does the work, for a large entry on a thread of its own.

bool HasPpmdCoder();  // the library is installed

std::unique_ptr<ByteSource> MakePpmdDecoder(ByteSource& packed, uint64_t packedSize, uint64_t size);
std::unique_ptr<ByteSink> MakePpmdEncoder(ByteSink& packed, int level, uint64_t size);
