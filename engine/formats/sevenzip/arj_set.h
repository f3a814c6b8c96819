#pragma once

#include <string>

#include "engine/bridge/library.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

// An ARJ archive and the volumes that lie beside it as one archive: a file that goes on from volume to volume is one
// item, and items made on Unix have their dates and modes. The 7-Zip engine takes each volume for a whole archive and
// such dates for those of DOS, and ends at a damaged header.
struct ArjSet {
    Ref<InArchive> archive;
    std::string missing;     // the volume that should follow; empty when all are there
    bool isDamaged = false;  // a volume breaks off or has lost a header
};
// `first` was opened from `file`, which is `path`.
ArjSet CompleteArj(const Library& library, const Ref<InArchive>& first, FileReader& file, const std::string& path);

}  // namespace sz
