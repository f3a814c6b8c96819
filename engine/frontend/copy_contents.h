#pragma once

#include <filesystem>

#include "engine/frontend/entry_sink.h"

// Puts a stretch of another file into an extracted one, as it is. False when that is left out: the result says why.
bool CopyContents(EngineRun& run, int from, uint64_t at, uint64_t length, EntrySink::File& output);

// Hands over a file that an outside program has extracted into a private folder; it is gone from there afterwards.
void MoveExtracted(EngineRun& run, EntrySink& sink, const std::filesystem::path& source, const OutputItem& item);
