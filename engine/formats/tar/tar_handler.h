#pragma once

#include "engine/formats/tar/tar_archive.h"
#include "engine/frontend/handler.h"

extern const ArcHandler tarHandler;

// Letters x and t.
int ReadTarEntries(EngineRun& run);

// Letter a: only a new archive can be written.
int CreateTar(EngineRun& run);

// The one file in an archive that holds no tar, or whose tar is not to be opened.
struct PackedFile {
    std::string name;
    std::string_view method;
    int64_t size = -1, packedSize = 0;
    FileTime writeTime = NoTime;
    uint32_t crc = 0;
    // Browsers unpack some downloads and leave them the name of the packed file; others are pages that tell of an
    // error.
    bool isOnlyNamedSo = false;
};
PackedFile DescribePackedFile(const std::string& archive, TarArchiveKind kind);
int ReadPackedFile(EngineRun& run, TarArchive& archive);

// The code of a run whose archive is damaged; the reason is added to the result.
int TarDamaged(EngineRun& run, const std::string& reason);
