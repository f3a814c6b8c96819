#pragma once

#include "engine/formats/disc/disc_file.h"

// The sector where the last session begins in the copy of a whole disc; 0 when there is only one.
uint64_t FindLastSession(const DiscFile& file);

// Of a disc with several sessions a program may copy one alone. The places in it still count from the disc's beginning.
// This is the sector there with which the copy begins; 0 for one of a whole disc.
uint64_t FindFirstSector(const DiscFile& file);
