#pragma once

// RAR archives are read by libraries of others: by UnRAR when the user has it, else the headers by the 7-Zip engine and
// the contents by libarchive. This is what they find. Numbers are little-endian.
//
//   before version 5  "Rar!" 1A 7 0, then blocks
//     block           0 half of its CRC-32; 2 type: 0x73 archive, 0x74 file, 0x7B end; 3 flags; 5 size of the header
//     file            7 packed size; 11 size; 15 system; 16 CRC-32; 20 DOS time; 24 version; 25 method; 26 length of
//                     the name; 28 attributes; 32 name; then the data
//   since version 5   "Rar!" 1A 7 1 0, then blocks
//     block           CRC-32, then numbers of 7 bits a byte, the lowest first, which go on while the highest bit is
//                     set: length of the header, type (1 archive, 2 file, 5 end), flags, the sizes that these announce,
//                     then what belongs to the type
//
// Before version 5 a name may have nothing but the bytes of its maker's code page.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "common/archives/entry.h"
#include "engine/frontend/run.h"

struct RarItem {
    std::string path, link, method;
    std::string blake2sp;  // of the contents, 32 bytes; some archives have it in place of the CRC
    ArcEntry facts{};
    bool isHardLink = false;  // or a copy of that item, which has the contents for both
    bool isCopy = false;
    bool isLeftOut = false;  // for the user it is not there
    bool isCut = false;      // it goes on in a volume that is missing

    void restoreBytes();  // of names that were no UTF-8 where the archive was made
    bool isFolder() const { return facts.kind & EntryFolder; }
    bool isEncrypted() const { return facts.encryption != EncryptState::None; }
    // Before version 5 a link's target is its contents, which libarchive does not check. It may have recoded them.
    bool isTargetOf(const RarItem& listed) const {
        return listed.facts.crc == 0 || facts.crc == listed.facts.crc || facts.size != listed.facts.size;
    }
};

std::string_view RarMethodText(unsigned level);  // 3: "normal"

enum class RarStep {
    Good,
    End,
    Damaged,
    Locked,       // a password is missing or did not fit
    Unsupported,  // needs the UnRAR library
    Cut,          // the next volume is missing; `isCut` tells whether the last item goes on there
    Stopped
};

// One walk through a RAR archive, from item to item.
class RarReader {
public:
    virtual ~RarReader() = default;
    virtual RarStep next(RarItem& item) = 0;
    // The contents of the item that next() gave; false from the sink stops. After anything but Good this reader is of
    // no more use.
    using Sink = std::function<bool(std::string_view)>;
    virtual RarStep read(const Sink& sink) = 0;
    virtual bool checksContents() const = 0;
    virtual std::string comment() const { return {}; }
};

struct UnrarLibrary;

// A walk for the contents has to decode what it passes in a solid archive, and needs its password for that.
enum class RarWalk { Headers, Contents };

// Null: the file cannot be opened as such an archive.
std::unique_ptr<RarReader> OpenRarByUnrar(const UnrarLibrary& library, EngineRun& run,
                                          const std::optional<std::string>& password, RarWalk walk);
// Knows no encryption, and tells no more of an item than its name, its link and whether it is encrypted. Size and CRC
// are those of a link's target as it stands in the archive.
std::unique_ptr<RarReader> OpenRarByLibarchive(const std::string& path, uint64_t begin);
