#pragma once

#include "common/archives/probe_parts.h"

// Archives that begin somewhere in a file: behind a program, a script or a picture.

struct ZipPlace {
    uint64_t begin = 0;     // its first entry
    bool endsFile = false;  // nothing follows its end record and comment
};
std::optional<ZipPlace> findZipFromEnd(const ProbedFile& file);

// Where the 7z archive that begins there ends by its header; 0: none begins there.
uint64_t endOfSevenZip(const ProbedFile& file, uint64_t begin);

// The first header of another kind within 8 MiB from `begin` on. Marks alone do not count: checksums and sizes must
// be right too.
std::optional<Finding> findArchiveMark(const ProbedFile& file, uint64_t begin);
