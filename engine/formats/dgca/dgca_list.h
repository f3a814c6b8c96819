#pragma once

#include <string>
#include <string_view>

#include "common/archives/entry.h"

struct DgcaEntry {
    std::string path;  // parts joined by "/"
    ArcEntry facts{};
};

// One line of the program's listing: name, date, time, size, packed size, attributes, CRC. False for headings and sums.
bool ParseDgcaLine(std::string_view line, DgcaEntry& entry);
