#pragma once

#include <cstdint>
#include <optional>

#include "common/archives/probe.h"

// What the header of a Windows program says about the file. Fields of unknown machines are 0.
struct PeInfo {
    uint16_t machine = 0;
    bool isLibrary = false;
    uint32_t checksum = 0;            // not 0 in programs that were signed
    uint64_t checksumAt = 0;          // where that field stands in the file
    uint64_t certificateTableAt = 0;  // where offset and size of the certificates stand
    uint32_t certificateOffset = 0, certificateSize = 0;
    uint32_t fileAlignment = 0;
    uint64_t end = 0;  // end of the program proper; what a self-extractor carries begins here
};
std::optional<PeInfo> ReadPeInfo(int descriptor);

// The settings block of a self-extractor that Kavoro has built; it stands right before the archive.
struct SfxBlock {
    bool wide = false;      // texts in UTF-16
    uint32_t checksum = 0;  // CRC-32 that the program checks itself with; 0: it does not
};
// Nothing for programs of other makers: those can be read, not changed.
std::optional<SfxBlock> ReadSfxBlock(const ArcFile& archive);
