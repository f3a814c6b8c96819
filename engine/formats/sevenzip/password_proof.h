#pragma once

#include <optional>
#include <string>

#include "engine/formats/sevenzip/archive.h"
#include "engine/frontend/change_plan.h"

namespace sz {

// The password with which the plan may be carried out. The 7-Zip engine takes any for new entries and would leave an
// archive with two, so it is proved on an old entry first. False: there is none, and nothing may be written.
bool provePassword(EngineRun& run, const Archive& archive, const ChangePlan& plan,
                   std::optional<std::string>& password);

// Whether the password opens one of the next files in the block of this one, whose data are damaged then: a block has
// one password.
bool opensItsBlock(EngineRun& run, const Archive& archive, uint32_t unread, const std::string& password);

}  // namespace sz
