#pragma once

#include "engine/frontend/handler.h"

// Letter l for families without a list text of their own: a line for each entry that `list` gives, and the sums.
// `packedTitle` heads the column of packed sizes.
int ListAsText(EngineRun& run, int (*list)(EngineRun&, EntryBatch&), const std::string& packedTitle = "Stored size");
