#pragma once

#include <cstddef>
#include <cstdint>
#include <system_error>

#include "common/base/descriptor.h"
#include "engine/frontend/run.h"

// Like ReadBeforeEnd(), for a file that is packed. File managers show files of FTP sites as ones that can only be read
// from their beginning on: such a file is fetched first, and then its copy stands behind the descriptor.
ptrdiff_t ReadSource(EngineRun& run, int file, uint64_t at, char* buffer, size_t room);

// Whether a program has changed a part of this SQLite database since the work began, and is not done. What stood there
// lies in a journal that was not planned to go in, so that a copy of the database is damaged.
bool IsHalfWritten(const EngineRun& run, int file);

// A private copy of what an open file holds now, with its time. It takes no more than half of the free disk space.
Descriptor CopyOfSource(EngineRun& run, int file, std::error_code& reason);
