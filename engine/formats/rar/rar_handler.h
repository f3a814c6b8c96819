#pragma once

#include <vector>

#include "engine/formats/rar/rar_reader.h"
#include "engine/frontend/handler.h"

// RAR archives, for reading only.
extern const ArcHandler rarHandler;

// By the UnRAR library when the user has it, else by libarchive.
std::unique_ptr<RarReader> OpenRar(EngineRun& run, const std::optional<std::string>& password, RarWalk walk);

// All items of the command's archive. Encrypted names ask for a password, which is the one that opened them then.
// ArcDone, or why there are none; ArcDamaged when only the first ones could be read.
int ReadRarDirectory(EngineRun& run, std::vector<RarItem>& items, std::optional<std::string>& password);

int ReadRarItems(EngineRun& run);  // x and t
