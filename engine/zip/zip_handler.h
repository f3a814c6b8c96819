#pragma once

#include "engine/frontend/handler.h"
#include "engine/zip/directory.h"

extern const ArcHandler zipHandler;

// Opens the command's archive and reads its directory. False: the reason is in the result.
bool OpenZip(EngineRun& run, ZipDirectory& directory);

// The text table of letter l.
int ListZipText(EngineRun& run);

// Letters x and t.
int ReadZipEntries(EngineRun& run);

// Letter F: what can be saved of an archive with header errors goes into a new one.
int RepairZip(EngineRun& run);

// What a list tells of an entry.
ArcEntry ZipFacts(const ZipEntry& entry, ZipTimes& times);
