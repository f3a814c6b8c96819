#pragma once

#include <string>

#include "common/archives/command.h"

// What a request without a window says on standard error, and the exit code that goes with it.
int FailRequest(const std::string& what, const std::string& why);
int FinishRequest(const std::string& archive, const ArcResult& result);
