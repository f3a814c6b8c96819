#pragma once

// A disk with the FAT begins with a sector that tells, in little-endian numbers:
//
//   11  2  bytes of a sector
//   13  1  sectors of a cluster
//   14  2  sectors in front of the table of clusters
//   16  1  copies of that table, one behind the other
//   17  2  entries of the top folder, which comes next; with FAT32 0, since that lies among the clusters
//   22  2  sectors of the table; with FAT32 0, and the number stands in the four bytes at 36
//
// The clusters follow; the first one has the number 2. The table has 12 or 16 bits for each: 0 free, FF7 or FFF7
// damaged.

#include "engine/bridge/interfaces.h"
#include "engine/bridge/objects.h"

namespace sz {

struct FatImage {
    // As the 7-Zip engine has to see it. That asks for a first sector from which a PC can start, with a jump at 0 and
    // 55 AA at 510, which disks of PC-98, MSX, X68000 and Atari ST lack. The jump of early DOS is too short for it. And
    // it reads only the first table.
    Ref<InStream> image;
    bool isDamaged = false;  // sectors of the first table were lost, and are those of the second now
};

FatImage AsFatOfPc(const Ref<InStream>& image);

// Whether some folder is not where the one above says, since it was lost or has moved: each begins with itself, as ".".
bool HasLostFolders(InStream& image);
// Whether clusters are in use. Where the top folder is empty, it was lost then.
bool HasUsedClusters(InStream& image);

}  // namespace sz
