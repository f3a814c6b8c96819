#pragma once

// A file system of Linux, ext2 to ext4, is a row of groups of blocks. Numbers are little-endian. From 1024 on:
//
//    4  4  number of blocks, with the upper half at 336
//   20  4  the first group's first block
//   24  4  size of a block: 1024, so often doubled
//   32  4  blocks in a group
//   40  4  inodes in a group
//   56  2  53 EF
//   96  4  features: 80 numbers have upper halves
//  100  4  features: 10 or 400 the descriptors have sums, and flags
//  254  2  with upper halves the size of a descriptor, else it is 32
//
// The descriptors begin with the next block. Of one, with the places of the upper halves in brackets:
//
//    4  4  block with the bitmap of its used inodes (36)
//   14  2  free inodes (46)
//   18  2  flags: 1 the bitmap was never written, as no inode was used yet

#include "engine/bridge/interfaces.h"
#include "engine/bridge/objects.h"

namespace sz {

// The image as the 7-Zip engine has to see it. On a disk that was used before, old data stand where a bitmap was never
// written. The engine would take them for one, and call the file system damaged.
Ref<InStream> WithoutUnwrittenBitmaps(const Ref<InStream>& image);

}  // namespace sz
