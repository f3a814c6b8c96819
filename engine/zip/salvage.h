#pragma once

#include <cstdint>
#include <vector>

#include "engine/frontend/run.h"
#include "engine/zip/directory.h"
#include "engine/zip/records.h"

// An entry of which something was found in a damaged archive.
struct SalvagedEntry {
    enum State {
        Sound,      // its data was decoded and has the right CRC
        Unchecked,  // its data has the length that its headers say, but is encrypted, of an unknown method or without a
                    // CRC
        Lost
    };
    State state = Lost;
    ZipRecord record;  // headerAt is its old place
    uint64_t dataAt = 0;
};

struct SalvagedZip {
    std::vector<SalvagedEntry> entries;  // in the order of the data
    // False: nothing is left of the directory, so there may have been more, of which not even the names are known.
    bool isEndKnown = false;
};

// Searches the whole file, which need only be open. Local headers, data descriptors and central headers stand in for
// each other: whichever of them describes data that passes its check is right.
SalvagedZip SalvageZipEntries(EngineRun& run, const ZipDirectory& archive);

// What readers will see of the record. The texts lie in `room`.
ZipEntry ZipEntryOf(const ZipRecord& record, std::string& room);
