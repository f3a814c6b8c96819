#pragma once

#include "engine/bridge/interfaces.h"
#include "engine/bridge/objects.h"

namespace sz {

// The image as the 7-Zip engine has to see it. It asks for a first sector from which a PC can start: a jump at 0 and
// 55 AA at 510. Disks of PC-98, MSX, X68000 and Atari ST have none, or their own.
Ref<InStream> WithStartOfPc(const Ref<InStream>& image);

}  // namespace sz
