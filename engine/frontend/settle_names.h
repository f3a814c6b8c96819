#pragma once

#include "engine/frontend/handler.h"

// Whether names of the command say where their entries stood in an earlier state of the archive.
bool NamesOlderState(const ArcCommand& command);

// Gives them the places that the entries have now. What has gone, or was replaced and is not to be read, leaves the
// command and is among the failures. Answers with the code of the listing that this takes.
int SettleNames(const ArcHandler& handler, const ArcFile& file, const ZelborHost* host, ArcCommand& command,
                ArcResult& result);
