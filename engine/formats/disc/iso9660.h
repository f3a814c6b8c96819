#pragma once

#include <optional>

#include "engine/formats/disc/disc_file.h"
#include "engine/formats/disc/disc_tree.h"

struct IsoVolumes {
    struct Folder {
        uint64_t at, length;
    };
    std::optional<Folder> primary, joliet;  // the top folder by either kind of names
};

IsoVolumes FindIsoVolumes(const DiscFile& file);

void ReadIsoFolders(const DiscFile& file, const IsoVolumes::Folder& top, bool isJoliet, DiscTree& tree);
