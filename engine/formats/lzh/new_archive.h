#pragma once

#include <optional>
#include <vector>

#include "engine/formats/lzh/archive.h"
#include "engine/frontend/change_plan.h"

// A member of the archive that is to be written.
struct LzhMember {
    const LzhHeader* old = nullptr;    // stays, or gives way to `fresh`
    std::optional<LzhHeader> changed;  // stays with this header
    const NewItem* fresh = nullptr;
    std::vector<const LzhHeader*> namesakes = {};  // more that give way to it
};

// Writes the new archive and puts it in the old one's place. Old members are copied byte for byte. A source that cannot
// be read is in the failures, and the member that it was to replace stays. The answer is the run's code.
int WriteLzh(EngineRun& run, LzhArchive* old, const std::vector<LzhMember>& members);
