#pragma once

#include "common/archives/command.h"
#include "common/archives/host.h"

// The second half of a move into a ZIP archive: `added` has just put all its names there. When the archive passes its
// test, each file goes that it holds as the file is now, and each folder in which nothing is left. What has to stay is
// added to the result's failures; the archive itself may lie among the sources. `found` also has the folders that were
// left out, and the links to some: a link goes, not what it leads to.
void RemoveSources(const ArcCommand& added, const std::vector<ArcName>& found, const ZelborHost* host,
                   ArcResult& result);
