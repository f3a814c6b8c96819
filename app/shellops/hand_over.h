#pragma once

#include "app/shellops/requests.h"

// Paths that were given without a request are archives to open or files for a new archive; where that is not plain, the
// user says it. False: nothing is to be opened.
bool SortGivenPaths(StartWishes& wishes);

// Offers the archives to a window that already runs: several become tabs there. True when all were taken; what was not
// stays in the wishes for a window of our own.
bool HandOverArchives(StartWishes& wishes);
