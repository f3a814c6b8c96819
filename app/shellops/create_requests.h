#pragma once

#include "app/shellops/job.h"

// The requests that pack files. Each tells every failure and gives the exit code.
int CompressFromShell(CFromExt& job);    // one new archive: [folder behind "/h"], items
int CompressWithLibrary(CFromExt& job);  // one for each item: folder, items
int StoreFromShell(CFromExt& job);       // "-a" and "-m": archive, items
