#pragma once

#include <cstdint>
#include <string>

#include "engine/codecs/stream.h"

// The ZIP handler of the 7-Zip engine at work on an archive of one entry. PPMd as ZIP has it can be reached in no other
// way: the library's codec of that name is another variant.

namespace sz {

// An archive whose entry's data comes from elsewhere.
struct ZipFrame {
    std::string head;  // the local header
    uint64_t packedSize = 0;
    std::string tail;  // directory and end records
};
// Reads the data once, in order. The entry's CRC does not count. False: damaged, or the sink refused.
bool unpackZipEntry(const ZipFrame& frame, ByteSource& packed, ByteSink& contents);

struct PpmdModel {
    uint32_t order, mebibytes;
};
// Writes a whole archive, from front to end.
bool packPpmdArchive(PpmdModel model, ByteSource& contents, ByteSink& archive);

}  // namespace sz
