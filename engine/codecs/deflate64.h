#pragma once

#include <memory>

#include "engine/codecs/stream.h"

// Deflate64 is Deflate (see block_inflater.h) with a window of 64 KiB and copies of up to 65,538 bytes: the last code
// of a length has 16 more bits, and the distances have two codes more.
enum class DeflateKind { Plain, Deflate64 };

// Reads raw data of either kind as a stream; damaged or cut data is an error. It needs nothing but the standard
// library, because the self-extractors are built with it too. InflateSource is the faster one for plain Deflate.
std::unique_ptr<ByteSource> MakeDeflate64Decoder(ByteSource& packed, DeflateKind kind = DeflateKind::Deflate64);
