#pragma once

#include <string_view>

#include "common/archives/kinds.h"
#include "engine/bridge/interfaces.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

struct ArchiveEnd {
    bool isCut = false;              // or a damaged header passes for the end
    bool isFollowed = false;         // by another archive, such as the system behind the microcode of a kernel's disk
    bool lacksEmptySectors = false;  // a floppy disk's image is too short, which need be no damage
};

// The 7-Zip engine's readers of some formats leave it to their caller to compare the length that the headers promise
// with the file's, and take any damaged header for the end. `path` is the archive's own, or that of its first piece.
ArchiveEnd LookAtEnd(InArchive& archive, SevenZipFormatId kind, std::string_view path, FileReader& file);

}  // namespace sz
