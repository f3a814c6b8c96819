#pragma once

#include "app/archiver/tab.h"

struct ArcOperation;

// Asks about everything that would be lost when the archive leaves its tab: edited entries, and the archive itself when
// nobody has saved it yet. False when the user wants to keep it open.
bool AskBeforeRelease(TabData& tab, ArcOperation& operation);
