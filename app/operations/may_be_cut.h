#pragma once

struct OpenedItem;

// Most editors empty a file before they fill it again. On a full disk that stays empty or ends early, and the archive
// has the only whole one.
bool MayBeCut(const OpenedItem& item);
