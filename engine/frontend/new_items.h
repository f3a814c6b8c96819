#pragma once

#include <optional>
#include <system_error>

#include "common/archives/command.h"
#include "engine/frontend/change_plan.h"

// What a name to add means on disk. Nothing when it cannot go in; without a reason it is the archive itself.
std::optional<NewItem> findSource(const EngineRun& run, const ArcName& name, LinksAs links, std::error_code& reason);
