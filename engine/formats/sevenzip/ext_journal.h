#pragma once

// Ext3 and ext4 write a change to their journal first, and to its place some seconds later. On a disk that was pulled
// out or copied while it was in use, the newest files stand in the journal alone. In its inode, the eighth, from 40 on:
//
//   60 bytes   extents: 0A F3, 2 bytes how many, 2 bytes spare, 2 bytes levels below, 4 bytes spare. Then 12 bytes
//   each:
//              first block of the file, length, upper half and lower half of the place; above the last level the place
//              stands behind the first block. Or, in ext3: 12 places, and 3 of blocks with further ones
//
// The journal's own numbers are big-endian. Each block that tells something begins with C0 3B 39 98, a kind, and the
// number of its transaction. The first one:
//
//   12  4  size of a block         24  4  number of the first transaction
//   16  4  number of blocks        28  4  its place, or 0 when nothing is left to do
//   20  4  first block of the log  40  4  features: 2 long places, 8 and 10 sums, 20 fast commits at its end, which are
//                                         not read here: few disks have them
//
// A transaction is kind 1 with the places of the blocks that follow it, kind 5 with those whose older states do not
// count, and kind 2 at its end.

#include "engine/bridge/interfaces.h"
#include "engine/bridge/objects.h"

namespace sz {

// The image as it is once the journal was written to its places, as each mount does that first.
Ref<InStream> WithJournal(const Ref<InStream>& image);

}  // namespace sz
