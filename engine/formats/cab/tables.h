#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/formats/cab/cabinet.h"

// The neighbours of a volume; empty names at the ends of a set.
struct CabNeighbours {
    std::string previous, next;
};

// The header of a new cabinet, up to the folder table.
std::string NewCabHeader(uint16_t set, uint16_t number, const CabNeighbours& neighbours);

// The room that signing tools reserve in the header then says that there is no signature.
void ForgetCabSignature(std::string& header);

// Builds the two tables that follow the header.
class CabTables {
public:
    void addFolder(uint64_t firstBlock, uint16_t blocks, uint16_t type, std::string_view reserved);
    void addFile(const CabFile& file, uint16_t folder);
    // The header, with its numbers set, and the tables.
    std::string finish(std::string header, uint64_t cabinetSize) const;

private:
    std::string m_folders, m_files;
    uint16_t m_folderCount = 0, m_fileCount = 0;
};
