#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/formats/disc/disc_file.h"
#include "engine/formats/disc/disc_tree.h"

// What the Rock Ridge extension adds to a directory record of ISO 9660.
struct RockRidge {
    std::string name, link;
    uint32_t mode = 0;
    FileTime writeTime = NoTime;
    uint32_t movedTo = 0;  // this stands for a folder whose contents lie in that sector
    bool isMoved = false;  // and this is such a folder, which is listed at its true place
    bool isPacked = false;
};

// `field` is what follows a record's name. Continuations elsewhere in the image are followed.
RockRidge ReadRockRidge(const DiscFile& file, std::string_view field);

// So many bytes at the beginning of every field belong to something else; `field` is that of the top folder itself.
size_t RockRidgeBegin(std::string_view field);

FileTime ReadIsoTime(std::string_view bytes);  // seven bytes
