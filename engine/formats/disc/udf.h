#pragma once

// UDF leads to its files from one descriptor to the next. Each begins with 16 bytes: 0 its kind, 8 a CRC, 10 the length
// of what that covers, 12 its own sector. Numbers are little-endian. By their kinds they are
//
//     2  anchor, in sector 256 of the session, the last one or 256 in front of that: 16 size and 20 first sector of
//        the list of the next two, 24 and 28 of its copy
//     5  partition: 22 its number; 188 first sector, 192 number of sectors
//     6  volume: 212 size of a sector; 248 place of the file set; 268 number of partitions, 440 their numbers
//   256  file set: 400 place of the top folder
//   261  file or folder: 27 type; 34 how its contents are told; 56 size; 84 time; 168 length of the attributes, 172 of
//        the list of extents; 176 both. 266 is a longer form.
//   257  name in a folder: 18 flags; 19 length of the name; 20 place of the file; 36 length of what stands in front of
//        the name; 38 both. A name begins with 8, or with 16 when it is UTF-16.
//
// A place is a length in 4 bytes, a sector within a partition in 4 and the partition in 2. An extent may be a place, a
// shorter one without the partition, or the contents themselves, when these are small.

#include "engine/formats/disc/disc_file.h"
#include "engine/formats/disc/disc_tree.h"

bool IsUdf(const DiscFile& file);

// False when the file system is of a newer or damaged kind of which nothing could be read.
bool ReadUdfFolders(const DiscFile& file, DiscTree& tree);

// The sector behind all files of the session; 0 when nothing tells it.
uint64_t UdfEnd(const DiscFile& file);
