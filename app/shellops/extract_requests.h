#pragma once

#include "app/shellops/job.h"

// "Extract" of the file manager: dialogs and progress, and nothing of the main window. Each gives the exit code.
int ExtractFromShell(CFromExt& job);      // "-e": [folder], archives; "-we": archives
int ExtractHereFromShell(CFromExt& job);  // folder, archives
