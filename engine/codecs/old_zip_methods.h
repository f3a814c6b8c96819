#pragma once

#include <cstdint>
#include <memory>

#include "engine/codecs/stream.h"

// The methods of ZIP archives from before Deflate. Their data has no end mark, so each is told how many bytes to give.

std::unique_ptr<ByteSource> MakeShrinkDecoder(ByteSource& packed, uint64_t size);

// The factor is 1 to 4.
std::unique_ptr<ByteSource> MakeReduceDecoder(ByteSource& packed, uint64_t size, unsigned factor);

struct ImplodeKind {
    bool largeWindow;    // 8 KiB instead of 4
    bool codedLiterals;  // single bytes have a code of their own
};
std::unique_ptr<ByteSource> MakeImplodeDecoder(ByteSource& packed, uint64_t size, ImplodeKind kind);
