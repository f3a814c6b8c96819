#pragma once

#include <string>
#include <vector>

#include "common/archives/command.h"

// As many failures as a message box can show. A log and a script's output name all.
constexpr size_t MostFailuresInBox = 10;

// The first failures, one a line, and how many there are when that is not all.
std::string FailureLines(const std::vector<ArcFailure>& failures, size_t most = MostFailuresInBox);
