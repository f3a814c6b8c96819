#pragma once

#include "engine/formats/cab/plan.h"
#include "engine/frontend/run.h"

// Writes the cabinet and puts it in the old one's place, or cuts it into volumes with -v=. Copied folders keep their
// bytes. New files that could not be read are in the failures; the answer is the run's code. When one of them should
// have replaced an old one, nothing is put in place.
int WriteCabinet(EngineRun& run, Cabinet* old, CabPlan& plan);
