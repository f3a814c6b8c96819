#pragma once

#include <atomic>

#include "common/archives/command.h"
#include "common/archives/host.h"

// Changes and makes RAR archives with the program "rar". Blocks; gives an ArcResult code. What cannot be told to the
// program (names with line breaks, "*" or "?") is named among the failures.
int RunRarProgram(const ArcCommand& command, const ZelborHost& host, const std::atomic<bool>& cancel,
                  ArcResult& result);

// The chosen dictionary as a place in the list of its form: 1 MB doubling for RAR 5, 64 KB doubling for RAR 4.
int RarDictionarySize(bool rar5);
