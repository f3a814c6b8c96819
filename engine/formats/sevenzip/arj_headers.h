#pragma once

#include <cstdint>
#include <vector>

#include "common/files/times.h"
#include "engine/bridge/interfaces.h"

namespace sz {

// What the 7-Zip engine does not tell of an ARJ archive.
struct ArjHeaders {
    struct Item {
        uint32_t mode = 0;            // with type bits; 0 when the archive was not made on Unix
        FileTime writeTime = NoTime;  // set only together with the mode
        uint32_t begin = 0;           // so many bytes of the file stand in the volumes before
        bool goesOn = false;          // the next volume has more of it
    };
    std::vector<Item> items;  // as many as the engine finds
    bool isFollowed = false;  // by another volume
};

// Reads the headers one after another, to the end or to where they make no sense.
ArjHeaders ReadArjHeaders(InStream& stream);

}  // namespace sz
