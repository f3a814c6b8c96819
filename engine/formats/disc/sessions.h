#pragma once

#include "engine/formats/disc/disc_file.h"

// The sector where the last session begins in the copy of a whole disc; 0 when there is only one.
uint64_t FindLastSession(const DiscFile& file);
