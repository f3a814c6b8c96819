#pragma once

#include <string>
#include <vector>

#include "common/archives/command.h"

struct ExpandedFiles {
    std::vector<std::string> files;  // what lies in the folder now
    std::vector<ArcFailure> failures;
    bool cancelled = false;
};

// Expands old compressed files of installation disks ("SETUP.EX_") into the folder, under the names they had before. An
// existing file is replaced after a question, or without one. May run on a worker.
ExpandedFiles ExpandLzFile(const std::vector<std::string>& packed, const std::string& folder, bool askOverwrite);
