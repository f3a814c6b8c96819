#pragma once

#include <string>

#include "engine/bridge/library.h"

namespace sz {

// An ARJ archive and the volumes that lie beside it as one archive: a file that goes on from volume to volume is one
// item, and items made on Unix have their dates and modes. The 7-Zip engine takes each volume for a whole archive and
// such dates for those of DOS.
struct ArjSet {
    Ref<InArchive> archive;
    std::string missing;     // the volume that should follow; empty when all are there
    bool isDamaged = false;  // a later volume breaks off
};
// `first` was opened from `stream`, the file `path`.
ArjSet CompleteArj(const Library& library, const Ref<InArchive>& first, InStream& stream, const std::string& path);

}  // namespace sz
