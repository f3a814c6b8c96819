#pragma once

// Only its own program knows what a DGCA archive is like behind its first bytes, "DGCA ". It lists each entry in a
// line, which is taken apart from its end on, because a name may have blanks:
//
//   docs\read me.txt  2006/01/02 15:04:05 1200 700  --------A 0000BEEF

#include <string>
#include <string_view>
#include <vector>

#include "common/archives/entry.h"

struct DgcaEntry {
    std::string path;  // parts joined by "/"
    ArcEntry facts{};
};

// One line of the program's listing: name, date, time, size, packed size, attributes, CRC. False for headings and sums.
bool ParseDgcaLine(std::string_view line, DgcaEntry& entry);
std::vector<DgcaEntry> ParseDgcaListing(std::string_view listing);
