#pragma once

#include <optional>

#include "engine/formats/sevenzip/archive.h"
#include "engine/formats/sevenzip/streams.h"
#include "engine/frontend/change_plan.h"

namespace sz {

// Writes the archive of the plan. `old` is the one that it changes, or null. A source that cannot be read, or only in
// part, is a failure and goes out of the plan; the entry that it was to replace stays. False when the archive is not
// complete or nothing is left to add; the reason is in the failures.
bool writeArchive(EngineRun& run, const Ref<OutArchive>& writer, const Archive* old, ChangePlan& plan,
                  const std::optional<std::string>& password, const Ref<FileWriter>& out);

}  // namespace sz
