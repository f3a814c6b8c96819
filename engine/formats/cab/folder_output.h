#pragma once

#include <string>
#include <vector>

#include "engine/formats/cab/unpack.h"
#include "engine/frontend/entry_sink.h"

// Why a folder's data could not be used, in the user's words.
std::string CabTroubleText(CabData trouble);

// Hands these files of one folder to the sink; `comesAgain` has an answer of the sink's for every file of the cabinet.
// Those that the data does not reach in good order are in the failures.
void ExtractCabFolder(EngineRun& run, EntrySink& sink, const Cabinet& cabinet, size_t folder,
                      std::vector<uint32_t> files, const std::vector<bool>& comesAgain);
