#pragma once

#include <cstdint>
#include <string>

#include "common/archives/probe.h"
#include "engine/zip/directory.h"

// What a test's log says of the archive before it comes to the entries; empty when there is nothing to tell.
// `headerError` is what CheckZipHeaders found.
std::string ZipTestNotes(const ArcFile& file, const ZipDirectory& directory, uint16_t headerError);
