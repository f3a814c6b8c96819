#pragma once

#include "engine/frontend/run.h"

// The letters that change an archive without packing anything: d, n, A, U and c. The answer is an ArcResult code.
int DeleteZipEntries(EngineRun& run);
int RenameZipEntries(EngineRun& run);
int ChangeZipEntries(EngineRun& run);
int ConvertZipNames(EngineRun& run);
int EditZipComment(EngineRun& run);
