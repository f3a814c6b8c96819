#pragma once

#include <cstdint>
#include <string>

#include "engine/zip/directory.h"

// Compares each local header with the directory. 0: they agree. Otherwise the kind of the first disagreement, by the
// numbers that GetErrType answers.
uint16_t CheckZipHeaders(const ZipDirectory& directory);

// What the number means, in English as logs have it.
const char* ZipHeaderErrorText(uint16_t kind);
