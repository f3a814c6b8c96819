#pragma once

#include "engine/frontend/handler.h"

// 7z archives, which can be changed, and everything else that the 7-Zip engine library reads.
extern const ArcHandler sevenZipHandler;

namespace sz {

int readItems(EngineRun& run);      // x, t
int changeArchive(EngineRun& run);  // a, f, d, n

}  // namespace sz
