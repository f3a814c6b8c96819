#pragma once

class QWidget;

struct PresetRun {
    bool showsLog = true;  // in its window, or on standard output
    bool create = false;   // the archive is made anew instead of updated
};

// Runs the job of that number and gives ArcDone, ArcCancelled or the code of a failure, which has been told. A job
// with a missing or unreadable source writes nothing, so that the archive of its last good run stays. The password of
// an encrypting job is asked for once and then kept, enciphered with the user's own key.
int RunPresetJob(QWidget* owner, int number, const PresetRun& run);
