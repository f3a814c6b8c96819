#pragma once

#include <memory>

#include "app/archiver/arc.h"
#include "app/presets/preset_file.h"

// Many keep a job's archives in a folder that the job packs, as the desktop. If each new archive held the older ones,
// it would be twice as large as the last, until the disk is full. So these stay out:
// - the job's archives of other days, which have its name with another date;
// - those that "-create" has left beside the last whole one, "home (2).zip" beside home.zip. The user may have files
//   of such names, too, or named by a date alone, so they must hold the folder in which they lie;
// - the archives of other jobs that pack this job's: each would hold the other's;
// - the automatic backups of all these.
//
// `sources` have full paths. What is left out is no failure.
void LeaveOutOlderArchives(const PresetJobOptions& job, ArcSources& sources);

// What an archive of a former run holds. Nothing when it is missing or damaged: nobody may be there to read that.
std::shared_ptr<ArcEntryMap> ReadOlderArchive(const std::string& path);
