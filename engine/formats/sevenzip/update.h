#pragma once

#include <optional>

#include "engine/formats/sevenzip/archive.h"
#include "engine/formats/sevenzip/streams.h"
#include "engine/frontend/change_plan.h"

namespace sz {

// Writes the archive of the plan. `old` is the one that it changes, or null. True when it is complete; else the reason
// is in the failures.
bool writeArchive(EngineRun& run, const Ref<OutArchive>& writer, const Archive* old, const ChangePlan& plan,
                  const std::optional<std::string>& password, const Ref<FileWriter>& out);

}  // namespace sz
