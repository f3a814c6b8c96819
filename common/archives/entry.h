#pragma once

#include <cstdint>

#include "common/files/times.h"

enum class EncryptState : uint8_t { None, Encrypted, Strong };

struct ArcEntry {
    int64_t size, packedSize;        // bytes; -1 not known
    FileTime writeTime, createTime;  // NoTime when absent
    uint32_t parent;                 // entry of the folder above, or None
    uint32_t nameAt, linkAt;         // into the text store; linkAt 0: no link target
    uint32_t archiveIndex;           // place in the archive; MadeUp for a folder it lacks
    uint32_t crc;
    uint32_t mode;                // Unix mode with type bits; 0 when the archive has none
    uint16_t nameLength, method;  // method: number into the table of method texts
    uint16_t kind, attributes;
    EncryptState encryption;
    uint8_t timeKind, osType, madeBy, neededBy, nameCode;
    uint16_t spare;
};
static_assert(sizeof(ArcEntry) == 72);

// ArcEntry::kind
constexpr uint16_t EntryOwnFolder = 0x0001;  // a folder that the archive itself lists
constexpr uint16_t EntryFolder = 0x0004;
constexpr uint16_t EntrySiteLink = 0x0020;  // a link on an FTP site
constexpr uint16_t EntryHardLink = 0x0040;
constexpr uint16_t EntryFolderLink = 0x0080;  // a link to a folder
constexpr uint16_t EntrySiteListed = 0x0200;  // a remote folder that has been listed

// ArcEntry::attributes
constexpr uint16_t AttributeReadOnly = 0x01, AttributeHidden = 0x02, AttributeSystem = 0x04, AttributeArchive = 0x20;

// ArcEntry::timeKind: how exact the times are.
constexpr uint8_t TimeDos = 0, TimeWindows = 1, TimeUnix = 2;

// ArcEntry::archiveIndex of a folder that only appears in its files' paths.
constexpr uint32_t MadeUpEntry = UINT32_MAX - 1;
