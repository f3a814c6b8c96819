#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "common/files/disk_names.h"

// How a file is cut into numbered pieces, and what lies beside them to join them again.
struct SplitPlan {
    static constexpr uint64_t LeastPiece = 128 * 1024, MostPieces = 999;

    enum Joining {
        ByScript,             // report.sh, and report.BAT for Windows
        ProgramInFirstPiece,  // report_001.exe stands in the place of report.001
        ProgramAlone,         // __report.exe; report.001 is shorter by as much
    };

    std::filesystem::path source, folder;
    uint64_t sourceSize = 0, pieceSize = LeastPiece;
    Joining joining = ByScript;
    std::string program;               // the bytes of the joining program
    bool checked = false;              // the program gets a CRC to compare with
    DiskRules disk = DiskRules::Unix;  // by which the pieces are named

    // A joining program and its header count as the beginning of the first piece.
    uint64_t frontSize() const;
    uint64_t total() const { return frontSize() + sourceSize; }
    uint64_t count() const { return (total() + pieceSize - 1) / pieceSize; }
    uint64_t sizeOf(uint64_t number) const;  // pieces count from 1

    // Names, without the folder.
    std::string stem() const;
    std::string pieceName(uint64_t number) const;
    std::string starter() const;    // what is run to join the pieces
    std::string batchFile() const;  // empty: there is none

    // The names in the folder that this split needs from that piece on, and the pieces of an older one that would be
    // taken for the beginning or the end of this one.
    std::vector<std::string> inTheWay(uint64_t first = 1) const;
};
