#pragma once

#include "engine/formats/disc/disc_file.h"

// Of a disc with several sessions a program may copy one alone, or all but the first. The places in them still count
// from the disc's beginning. This is the sector there with which the copy begins; 0 for one of a whole disc.
uint64_t FindFirstSector(const DiscFile& file);

// The sector where the last session begins. The file is at its first one.
uint64_t FindLastSession(const DiscFile& file);
