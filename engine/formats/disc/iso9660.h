#pragma once

// The descriptors of ISO 9660 begin in sector 16 of the session. Their first byte tells the kind: 1 the file system, 2
// a second one, which is Joliet's when "%/@", "%/C" or "%/E" stands at 88; 255 ends them. At 80 is the number of
// the volume's sectors, at 128 their size, at 156 the record of the top folder. A folder is a row of records, none of
// which goes over the end of a sector:
//
//    0   1  length of the record
//    1   1  sectors in front of the contents that belong to something else
//    2   8  first sector
//   10   8  size of the contents
//   18   7  time: years since 1900, month, day, hour, minute, second, quarters of an hour east of Greenwich
//   25   1  flags: 1 hidden, 2 a folder, 0x80 the next record has more of the file
//   26   1  not 0: the contents are interleaved
//   32   1  length of the name; the name, filled up to an even place; then what Rock Ridge says
//
// Numbers of several bytes stand there twice, little-endian first. The first two records of a folder are itself and the
// one above. Names end with a version, "README.TXT;1".

#include <optional>

#include "engine/formats/disc/disc_file.h"
#include "engine/formats/disc/disc_tree.h"

struct IsoVolumes {
    struct Folder {
        uint64_t at, length;
    };
    std::optional<Folder> primary, joliet;  // the top folder by either kind of names
    bool lacksSome = false;                 // a descriptor was lost, which may have been Joliet's
    uint64_t sectors = 0;                   // of the whole volume
};

IsoVolumes FindIsoVolumes(const DiscFile& file);

void ReadIsoFolders(const DiscFile& file, const IsoVolumes::Folder& top, bool isJoliet, DiscTree& tree);
