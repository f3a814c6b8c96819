#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "common/files/safe_file.h"
#include "engine/frontend/handler.h"

// For fuzz targets: the path of a file that holds these bytes until the next call.
inline const std::string& FuzzedFile(const uint8_t* data, size_t size) {
    static const int file = memfd_create("archive", 0);
    static const std::string path = "/proc/self/fd/" + std::to_string(file);
    std::error_code reason;
    if (ftruncate(file, 0) != 0 || lseek(file, 0, SEEK_SET) != 0) abort();
    if (!WriteAll(file, {reinterpret_cast<const char*>(data), size}, reason)) abort();
    return path;
}

// For fuzz targets: lists, checks and tests whatever the bytes say. `kind` is for what the 7-Zip engine reads.
inline void ReadFuzzedArchive(const ArcHandler& handler, const uint8_t* data, size_t size,
                              SevenZipFormatId kind = SevenZipFormatId::None) {
    const std::string& path = FuzzedFile(data, size);
    ArcCommand command;
    command.archive = path;
    command.password = "pass";
    ArcFile archive;
    archive.path = path;
    archive.headerKind = kind;
    uint16_t trouble = 0;
    handler.check(archive, trouble);
    for (const char letter : {'L', 'l', 't'}) {
        command.letter = letter;
        ArcResult result;
        EngineRun run(command, nullptr, result, archive);
        EntryBatch batch(run, nullptr, [](void*, const ArcListItem*, uint32_t) { return 0; });
        if (letter == 'L')
            handler.list(run, batch);
        else
            handler.run(run);
    }
}
