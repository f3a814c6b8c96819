#pragma once

#include <string>
#include <vector>

#include "engine/formats/cab/unpack.h"
#include "engine/frontend/extraction.h"

// Why a folder's data could not be used, in the user's words.
std::string CabTroubleText(CabData trouble);

// Puts these files of one folder on disk. Those that the data does not reach in good order are in the failures.
void ExtractCabFolder(EngineRun& run, Extraction& output, const Cabinet& cabinet, size_t folder,
                      std::vector<uint32_t> files);
