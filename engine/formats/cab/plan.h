#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/formats/cab/cabinet.h"

// What a new cabinet will consist of: folders that are copied from the old one, and such that are packed.
struct CabPlan {
    struct File {
        CabFile entry;       // its folder is one of the plan
        std::string source;  // of a file that is packed: where its contents stand on disk
        uint64_t sourceAt = 0;
        FileTime writeTime = NoTime;  // of a source that is no part of the old cabinet
        bool isLost = false;          // it could not be read, and is left out
        bool replaces = false;        // an old file, which must stay when this one is lost
        bool losesBoth() const { return isLost && replaces; }
    };
    struct Folder {
        std::optional<uint32_t> old;  // copied
        uint16_t type = 0;
        std::vector<uint32_t> files;  // that are packed into it, one after another
        uint64_t length = 0;
    };
    std::vector<Folder> folders;
    std::vector<File> files;
    // A new folder begins behind so much data. Small ones can be read side by side, and changed without packing much
    // anew.
    uint64_t fullFolder = 900'000;

    uint32_t keep(uint32_t oldFolder, uint16_t type);  // the new number
    // Into the last folder when it has the same type and room, else into a new one.
    void pack(File file, uint16_t type);
    void endFolder() { m_isOpen = false; }  // what comes next does not belong to it
    // Puts the files of folders without data into others: some programs refuse a cabinet in which two folders begin at
    // one place.
    void joinEmptyFolders(const Cabinet* cabinet);

private:
    bool m_isOpen = false;
};
