#pragma once

#include <string>
#include <vector>

#include "common/archives/command.h"

// The first few failures, one a line, and how many there are when that is not all.
std::string FailureLines(const std::vector<ArcFailure>& failures);
