#pragma once

#include "engine/frontend/handler.h"

// DGCA archives, served by the console program that the user has for them: read, tested and made as a whole.
extern const ArcHandler dgcaHandler;

int ExtractDgca(EngineRun& run);  // x
int CreateDgca(EngineRun& run);   // a
