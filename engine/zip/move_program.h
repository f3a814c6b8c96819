#pragma once

#include "engine/frontend/run.h"

// The offsets of a ZIP archive count from the beginning of its file, so they change with the program in front of it.

// Letter J: a program has just been put in front. Refuses what a self-extractor cannot unpack; that
// includes ZIP64, unless the switch "--zip64" says that this one can. A name is the archive that was taken, for which
// the user may have said how its names are to be read.
int AdjustZipOffsets(EngineRun& run);

// Letter j: the archive without its program. With a name, that file is the program and the command's archive is made.
int CutZipProgramOff(EngineRun& run);
