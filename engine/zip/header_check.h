#pragma once

#include <cstdint>
#include <string>

#include "common/archives/zip_header_errors.h"
#include "engine/zip/directory.h"

// Compares each local header with the directory. 0: they agree. Otherwise the kind of the first disagreement, by the
// numbers that GetErrType answers.
uint16_t CheckZipHeaders(const ZipDirectory& directory);

// Whether the file is a Windows program whose header names a signature that does not end the file: the archive was put
// behind a signed program, or changed without a look at that header.
bool HasMisplacedSignature(const ZipDirectory& directory);
