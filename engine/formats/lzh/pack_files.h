#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <system_error>
#include <vector>

#include "common/files/times.h"
#include "engine/formats/lzh/bit_string.h"
#include "engine/formats/lzh/header.h"
#include "engine/frontend/run.h"

// A file on its way into an archive.
struct LzhSource {
    std::string path;
    uint64_t size;
    FileTime writeTime;
    LzhMethod method;  // Stored, Lh5, Lh6 or Lh7
};

// A piece of one, packed or as it is.
struct LzhPiece {
    size_t source = 0;
    bool isFirst = false, isLast = false;
    LzhBitString bits;
    std::string plain;  // of stored files, and of files in one piece
    uint64_t length = 0;
    uint16_t crc = 0;
    std::error_code trouble;  // the file could not be read
    bool isChanged = false;   // it was written to while its pieces were read, or goes on behind the last one
};

// Reads and packs the files on all processors, large ones in several pieces at a time. `take` gets the pieces in order
// and answers false to stop. An empty file is one empty piece.
void PackLzhFiles(EngineRun& run, const std::vector<LzhSource>& sources, const std::function<bool(LzhPiece&&)>& take);
