#pragma once

// Rock Ridge describes a file of Unix behind its record in ISO 9660. A field is two letters, its length, a version and
// data:
//
//   SP  in the top folder itself: BE EF, and how many bytes in front of every first field belong to something else
//   CE  more fields elsewhere: sector, place in it, length
//   NM  a flag and the name; several go together
//   PX  mode, and what nobody asks
//   TF  flags that tell which times follow, and whether they have 7 bytes or 17
//   SL  a flag and the parts of a link's target: flags, length, text
//   CL  the folder that should stand here was moved up, because folders may not lie deeper than eight; RE marks it
//       there
//   ZF  the contents are packed by zisofs
//
// Numbers stand there in both byte orders, as in iso9660.h.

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
    bool isCut = false;  // a continuation cannot be read, so that the name or the link may lack its end
};

// `field` is what follows a record's name. Continuations elsewhere in the image are followed.
RockRidge ReadRockRidge(const DiscFile& file, std::string_view field);

// So many bytes at the beginning of every field belong to something else; `field` is that of the top folder itself.
size_t RockRidgeBegin(std::string_view field);

FileTime ReadIsoTime(std::string_view bytes);  // seven bytes
