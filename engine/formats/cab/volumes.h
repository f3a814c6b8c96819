#pragma once

#include <string>

#include "engine/frontend/run.h"

// Cuts a finished cabinet into volumes of at most so many bytes, which stand beside the command's archive and are named
// after it: a001.CAB, a002.CAB ... None of them stays when one cannot be written.
int SplitCabinet(EngineRun& run, const std::string& cabinet, uint64_t volumeSize);
