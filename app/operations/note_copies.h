#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "app/archiver/operation.h"
#include "app/archiver/tab.h"

// An entry and where its copy lies.
struct PlacedCopy {
    uint32_t entry;
    std::string file;
};

// Notes what lies in the folder, so that whatever others do with it is seen, and where it belongs in the archive.
// False: no other program may have it, and it is gone; the user has been told.
bool NoteCopies(TabData& tab, const std::string& folder, std::vector<PlacedCopy> copies, OpenedItem::Way way,
                ArcOperation& operation);
