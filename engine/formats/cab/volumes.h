#pragma once

#include <cstdint>
#include <string>

#include "engine/frontend/new_archive_file.h"
#include "engine/frontend/run.h"

uint64_t WantedVolumeSize(const EngineRun& run);  // in bytes, by the switch -v=; 0: no volumes

// Cuts a finished cabinet into volumes of at most so many bytes, which are named after the command's archive: see
// CabVolumePath. None of them stays when one cannot be written.
int SplitCabinet(EngineRun& run, const NewArchiveFile& cabinet, uint64_t volumeSize);
