#pragma once

#include <string>
#include <vector>

#include "engine/formats/cab/unpack.h"
#include "engine/frontend/entry_sink.h"

// Why a folder's data could not be used, in the user's words.
std::string CabTroubleText(CabData trouble);

// Puts the files of one folder in the order of its data, and takes away those that begin within another one: no
// checksum covers the table that places them. Equal files may have one place.
std::vector<uint32_t> TakeMisplacedCabFiles(const Cabinet& cabinet, std::vector<uint32_t>& files);

// Hands these files of one folder to the sink; `comesAgain` has an answer of the sink's for every file of the cabinet.
// Those that the data does not reach in good order are in the failures.
void ExtractCabFolder(EngineRun& run, EntrySink& sink, const Cabinet& cabinet, size_t folder,
                      std::vector<uint32_t> files, const std::vector<bool>& comesAgain);
