#pragma once

#include <cstdint>
#include <string>

#include "common/archives/placed_bytes.h"

// What stands at 11 in the first sector of a disk with the FAT and describes it, for a floppy disk that lacks it: the
// sector was lost, or is a program's own, as the oldest ones are. The length of the image and the kind of disk, with
// which the table of clusters begins, tell. `head`: the first sectors. Empty for any other file.
std::string FloppyTable(uint64_t imageSize, Bytes head);
