#pragma once

#include <optional>

#include "engine/zip/new_archive.h"
#include "engine/zip/pack_entry.h"

// The letters that write contents: a and f, E and D. The answer is an ArcResult code.
int AddZipEntries(EngineRun& run);
int EncryptZip(EngineRun& run);
int DecryptZip(EngineRun& run);

// How the command's switches and the settings want entries packed. Nothing: refused, and the result says why.
std::optional<ZipPacking> ZipPackingOf(EngineRun& run);
// 0 traditional, 1 to 3 AES.
unsigned ZipStrengthOf(const EngineRun& run);

// True: the password is longer than this encryption takes, and the result says so.
bool RefuseLongPassword(EngineRun& run, const ZipEncryption& encryption);
