#pragma once

#include "app/presets/preset_file.h"

struct PresetRun {
    bool showsLog = true;  // in its window, or on standard output
    bool create = false;   // the archive is made anew instead of updated, and replaced when the new one is whole
};

// Runs the job, which the file has under that number, and gives ArcDone, ArcCancelled or the code of a failure, which
// has been told. What a backup promises:
// - An archive that is updated gets what is new or has changed, and keeps what was deleted since.
// - One that is made anew holds what is there now. It takes the place of the older one when nothing is missing, else it
//   lies beside that. So it does when the older one has files that the settings leave out now for their date.
// - One with the date in its name holds what is there now, and those of other days stay as they are.
// - What is missing or unreadable is named, the rest is stored, and the run fails. For folders that only look empty see
//   missing_disks.h. No archive is made without a file in it.
// - No archive holds older ones: see older_archives.h.
// The password of an encrypting job is asked for once and then kept, enciphered with the user's own key.
int RunPresetJob(QWidget* owner, int number, const PresetJobOptions& job, const PresetRun& run);
