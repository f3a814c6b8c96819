#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/probe.h"

// What stands at the beginning of a cabinet.
struct CabinetHeader {
    static constexpr size_t Room = 70'000;  // bytes that surely hold it

    uint32_t size = 0, filesAt = 0;
    uint16_t folders = 0, files = 0, set = 0, number = 0;
    uint8_t folderReserve = 0, dataReserve = 0;
    bool isVolume = false;       // it continues another one or goes on there
    std::string reserved;        // bytes of other programs, like the place of a signature
    std::string previous, next;  // names of the neighbours; empty at the ends of the set
    size_t length = 0;
};
// Nothing when these bytes are not one, or only a part of it.
std::optional<CabinetHeader> ReadCabinetHeader(std::string_view bytes);

// Nothing for an archive of another kind.
std::optional<CabinetHeader> CabinetHeaderOf(const ArcFile& archive);

// The volume beside this one that it calls so; empty when there is none. On the systems that write them letters may
// change their case.
std::string VolumeBeside(const std::string& volume, const std::string& name);

// The volumes in front of this one, in their order, as far as they lie beside it without a gap.
std::vector<std::string> CabinetsBefore(const std::string& volume);
