#pragma once

// A Windows program begins with "MZ" and has at 0x3C the place of its real header. From there on, with numbers in
// little-endian order:
//
//     0  4  "PE" 0 0
//     4  2  machine
//     6  2  number of sections
//    20  2  size of the optional header, which begins at 24
//    22  2  flags: 0x2000 a library
//    60  4  sections begin in the file at multiples of this
//    88  4  checksum
//   152  8  place and size of the certificates; in programs of 64 bits at 168
//           the sections, behind the optional header, 40 bytes each: 0 name, 12 address, 16 size and 20 place in the
//           file
//
// Certificates stand behind everything else, an archive between them and the last section.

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
    uint64_t resources = 0;  // begin of that section, with the names of the resources; 0 when there is none
    uint64_t end = 0;        // end of the program proper; what most self-extractors carry begins here
};
std::optional<PeInfo> ReadPeInfo(int descriptor);

// The settings block of a self-extractor that Kavoro has built; it stands right before the archive. Its layout is in
// sfx_settings.h.
struct SfxBlock {
    bool wide = false;      // texts in UTF-16
    uint32_t checksum = 0;  // CRC-32 that the program checks itself with; 0: it does not
};
// Nothing for programs of other makers: those can be read, not changed.
std::optional<SfxBlock> ReadSfxBlock(const ArcFile& archive);
