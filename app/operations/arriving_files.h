#pragma once

#include <functional>

#include "common/files/times.h"

class QWidget;
struct ArcOperation;
struct ArcSources;

// A file that somebody else is still sending looks finished between two of its parts.

// Whether that may be so of one that was written then. Clocks differ, and some servers tell no seconds.
bool MayBeArriving(FileTime written);

// Takes as long as the next part may on a slow line. Whoever looks at the file afterwards sees whether it has grown.
void AwaitNextPart(const std::function<bool()>& isCancelled);

// Before the sources go that an archive has got. Who collects what others send into a folder here or on a share would
// lose the rest of a file that is still on its way. When its next part comes meanwhile, it differs from its entry.
void WaitForArrivals(QWidget* owner, const ArcSources& sources, ArcOperation& operation);
