#pragma once

#include "app/archiver/tab.h"

class CKAVORODoc;
struct ArcOperation;

// Asks about everything that would be lost when the archive leaves its tab: edited entries, and the archive itself when
// nobody has saved it yet. False when the user wants to keep it open.
bool AskBeforeRelease(const CKAVORODoc& document, TabData& tab, ArcOperation& operation);
