#pragma once

#include <string>
#include <vector>

#include "engine/frontend/new_items.h"

// What the command's names mean on the disk now, each with a place of its own; without a path where a name gives
// nothing, which is told where it is a failure. `known` are the paths in the archive.
std::vector<NewItem> FindComingItems(EngineRun& run, const std::vector<std::string>& known, LinksAs links);
