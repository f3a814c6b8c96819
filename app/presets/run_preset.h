#pragma once

#include "app/presets/preset_file.h"

struct PresetRun {
    bool showsLog = true;  // in its window, or on standard output
    bool create = false;   // the archive is made anew instead of updated, and replaced when the new one is whole
};

// Runs the job, which the file has under that number, and gives ArcDone, ArcCancelled or the code of a failure, which
// has been told. A job with a missing or unreadable source stores the others and fails. The password of an encrypting
// job is asked for once and then kept, enciphered with the user's own key.
int RunPresetJob(QWidget* owner, int number, const PresetJobOptions& job, const PresetRun& run);
