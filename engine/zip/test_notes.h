#pragma once

#include <cstdint>
#include <string>

#include "common/archives/probe.h"
#include "engine/zip/directory.h"

// What a test's log says of the archive before it comes to the entries; empty when there is nothing to tell.
// `headerError` is what CheckZipHeaders found.
std::string ZipTestNotes(const ArcFile& file, const ZipDirectory& directory, uint16_t headerError);

// That the headers disagree, how, and that a repair may help.
std::string ZipHeaderWarning(uint16_t headerError);

// What it says behind the entries when data is cut or the directory does not hold the `found` entries that it should.
std::string ZipRepairHints(const ArcFile& file, const ZipDirectory& directory, uint64_t found, bool isCut);
