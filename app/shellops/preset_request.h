#pragma once

#include "app/presets/run_preset.h"
#include "app/shellops/job.h"

// What "-r:1:3-hide" and the arguments behind it say. A word holds for all jobs, wherever it stands.
struct PresetCall {
    bool showsList = true;  // no ":" follows the request: the dialog opens
    std::vector<int> numbers;
    PresetRun run;
    bool hidden = false, idle = false;
    bool isUnclear = false;  // "1-3", "1,3" or "1 3", of which some jobs would not run
};
PresetCall ReadPresetCall(const std::string& form, const std::vector<std::string>& arguments);

int RunPresetJobsFromCommandLine(CFromExt& job);
