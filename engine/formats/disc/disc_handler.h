#pragma once

#include "engine/formats/disc/disc_image.h"
#include "engine/frontend/handler.h"

// Disc images. What our own reader does not know goes to the 7-Zip engine.
extern const ArcHandler discHandler;

int ReadDiscEntries(EngineRun& run, const DiscImage& image);  // x and t
