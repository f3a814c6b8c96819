#pragma once

#include <functional>

#include "common/files/times.h"

// A file that somebody else is still sending looks finished between two of its parts.

// Whether that may be so of one that was written then. Clocks differ, and some servers tell no seconds.
bool MayBeArriving(FileTime written);

// Takes as long as the next part may on a slow line. Whoever looks at the file afterwards sees whether it has grown.
void AwaitNextPart(const std::function<bool()>& isCancelled);
