#pragma once

#include "engine/frontend/entry_sink.h"

// Puts a stretch of another file into an extracted one, as it is. False with the reason, or when the run was cancelled.
bool CopyContents(EngineRun& run, int from, uint64_t at, uint64_t length, EntrySink::File& output,
                  std::error_code& reason);
