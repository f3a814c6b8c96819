#pragma once

#include <optional>

#include "common/archives/command.h"
#include "engine/frontend/change_plan.h"

// What a name to add means on disk; nothing when it cannot go in, the reason is in the failures.
std::optional<NewItem> findSource(EngineRun& run, const ArcName& name, LinksAs links);
