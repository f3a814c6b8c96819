#pragma once

#include "app/archiver/arc.h"
#include "app/presets/preset_file.h"

// What the entries of a job name, without what the settings' filters leave out. An entry that is missing, unreadable or
// outside the base folder stands in `left`, and so does everything unreadable below it. A pattern may match nothing.
// `notes` gets one text for each database whose last changes no entry brings along.
ArcSources CollectPresetFiles(const PresetJobOptions& job, const ArcFile& archive, ArcOperation& operation,
                              std::vector<std::string>& notes);
