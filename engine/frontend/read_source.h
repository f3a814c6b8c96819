#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/frontend/run.h"

// Like ReadBeforeEnd(), for a file that is packed. File managers show files of FTP sites as ones that can only be read
// from their beginning on: such a file is fetched first, and then its copy stands behind the descriptor.
ptrdiff_t ReadSource(EngineRun& run, int file, uint64_t at, char* buffer, size_t room);
