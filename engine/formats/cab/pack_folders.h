#pragma once

#include <functional>
#include <string>
#include <system_error>
#include <vector>

#include "engine/formats/cab/plan.h"
#include "engine/frontend/run.h"

// Some blocks of a folder, as they stand in a cabinet.
struct CabPiece {
    struct Trouble {
        uint32_t file;
        std::error_code reason;
    };
    size_t folder = 0;
    bool isFirst = false;
    uint16_t blocks = 0;
    std::string bytes;
    std::vector<Trouble> troubles;  // files that could not be read; zeros stand in their place
    std::vector<uint32_t> ended;    // files that began in an earlier piece
    std::vector<uint32_t> changed;  // that were written to while they were read
};

// Reads and packs the plan's new folders on all processors. `reserve` bytes stay free in each block's header. `take`
// gets the pieces in order and answers false to stop.
void PackCabFolders(EngineRun& run, const CabPlan& plan, uint8_t reserve, const std::function<bool(CabPiece&&)>& take);
