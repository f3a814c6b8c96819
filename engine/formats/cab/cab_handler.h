#pragma once

#include "engine/formats/cab/cabinet.h"
#include "engine/frontend/handler.h"

extern const ArcHandler cabHandler;

// Opens the command's archive. False: the reason is in the result.
bool OpenCabinet(EngineRun& run, Cabinet& cabinet);

ArcEntry CabFacts(const CabFile& file, uint32_t index);

int ListCabText(EngineRun& run);   // letter l
int ReadCabFiles(EngineRun& run);  // x and t
int ChangeCab(EngineRun& run);     // a, d, n, A, U and F
