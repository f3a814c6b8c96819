#pragma once

#include <filesystem>

#include "engine/frontend/extraction.h"

// Puts a stretch of another file into an extracted one, as it is. False with the reason, or when the run was cancelled.
bool CopyContents(EngineRun& run, int from, uint64_t at, uint64_t length, OutputFile& output, std::error_code& reason);

// Hands over a file that an outside program has extracted into a private folder; it is gone from there afterwards.
void MoveExtracted(EngineRun& run, Extraction& output, const std::filesystem::path& source, const OutputItem& item);
