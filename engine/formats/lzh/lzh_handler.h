#pragma once

#include "engine/formats/lzh/archive.h"
#include "engine/frontend/handler.h"

extern const ArcHandler lzhHandler;

// Opens the command's archive and stands before its first header. False: the reason is in the result.
bool OpenLzh(EngineRun& run, LzhArchive& archive);

ArcEntry LzhFacts(const LzhHeader& header, uint32_t index);

int ListLzhText(EngineRun& run);      // letter l
int ReadLzhMembers(EngineRun& run);   // x and t
int ChangeLzh(EngineRun& run);        // a, f, d, n, c and A
int BareLzh(EngineRun& run);          // j: the archive without the program in front
int AdaptLzhForStub(EngineRun& run);  // J: the archive behind a self-extractor, which reads less than we do
