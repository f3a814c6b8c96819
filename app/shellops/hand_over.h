#pragma once

#include "app/shellops/requests.h"

// Offers the archives to a window that already runs: several become tabs there. True when all were taken; what was not
// stays in the wishes for a window of our own.
bool HandOverArchives(StartWishes& wishes);
