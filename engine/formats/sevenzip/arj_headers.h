#pragma once

// An ARJ archive is a row of headers, the first for the archive itself, the others for files with their data behind
// them. Numbers are little-endian. A header is
//
//    0  2  60 EA
//    2  2  size of the fixed part with name and comment; 0 ends the archive
//    4  1  size of the fixed part
//    7  1  system: 2 Unix, 8 NeXT
//    8  1  flags: 4 goes on in the next volume, 8 comes from the one before
//   10  1  type: 2 the archive, 3 a folder, 4 and 5 labels, 6 a link, device or pipe of Unix
//   12  4  time: seconds since 1970 from Unix, else that of DOS
//   16  4  packed size; for the archive another time
//   20  4  size
//   24  4  CRC-32
//   30  2  mode
//   34  4  with flag 8 where the piece begins in the file
//          name and comment, each up to a zero; CRC-32 of all from 4 on
//          further headers: size in 2 bytes, the bytes, CRC-32; a size of 0 ends them
//
// The further header of type 6 is "U", 0, a byte with the kind in its upper 3 bits (1 a hard link, 2 a symbolic one)
// and the length of what follows in the others, or 31 there and the length in 2 bytes.

#include <cstdint>
#include <string>
#include <vector>

#include "common/files/times.h"
#include "engine/bridge/interfaces.h"
#include "engine/bridge/objects.h"

namespace sz {

// What the 7-Zip engine does not tell of an ARJ archive.
struct ArjHeaders {
    struct Item {
        uint32_t mode = 0;            // with type bits; 0 when the archive was not made on Unix
        FileTime writeTime = NoTime;  // set only together with the mode
        std::string target;           // of a link
        bool isHardLink = false;
        bool isLabel = false;  // of a disk, or of a chapter: a later state of the files, which stands behind the first
        uint32_t begin = 0;    // so many bytes of the file stand in the volumes before
        bool goesOn = false;   // the next volume has more of it
    };
    std::vector<Item> items;  // as many as the engine finds
    bool isFollowed = false;  // by another volume
    uint32_t made = 0;        // when, as the system counts that made it
};

// Reads the headers one after another, to the end or to a damaged one.
ArjHeaders ReadArjHeaders(InStream& stream);

// The archive as the 7-Zip engine has to see it to find what stands behind damaged headers, for it takes the first one
// for the end. From there to the next sound header the label of a disk takes their place.
Ref<InStream> PastDamagedHeaders(const Ref<InStream>& archive);

}  // namespace sz
