#pragma once

#include <memory>

#include "engine/codecs/stream.h"
#include "engine/zip/entry.h"

bool ZipMethodIsKnown(uint16_t method);

// Unpacks an entry's data, whatever its method. Null when that is unknown. The size is without what encryption adds.
std::unique_ptr<ByteSource> MakeZipDecoder(const ZipEntry& entry, ByteSource& packed, uint64_t packedSize,
                                           unsigned threads);
