#pragma once

#include "common/archives/command.h"
#include "common/archives/host.h"

// What both roads to the handlers share: the checks before, the words to the host after, and no exception beyond here.
int runCommand(const ArcCommand& command, const ZelborHost* host, ArcResult& result);
int listEntries(const ArcCommand& command, const ZelborHost* host, void* owner, ArcListSink sink, ArcResult& result);

class ArcContentsTaker;
int readContents(const ArcCommand& command, const ZelborHost* host, ArcContentsTaker& taker, ArcResult& result);
