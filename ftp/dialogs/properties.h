#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "ftp/client/name_coding.h"

class QWidget;

struct SiteProperties {
    SiteEntry first;
    std::string folder;  // that holds the entries
    size_t count = 1;
    uint64_t size = 0;       // of all of them
    std::string listing;     // of the first one when it is a folder, as the server wrote it
    uint32_t differing = 0;  // permission bits that only some of the entries have
};

// Gives what the user made of the permissions, or nothing when they were left alone.
std::optional<PermissionChange> ShowPropertiesSheet(QWidget* owner, const SiteProperties& properties);

namespace PropertyControl {
constexpr int Size = 1007, Kind = 1008, Coding = 1009, Time = 1011, Place = 1016, Octal = 1023, Listing = 1028,
              Copy = 1029, Name = 1051;
// Read, write and run for the owner, the group and the others.
constexpr int Permissions[] = {1004, 1005, 1006, 1017, 1018, 1019, 1020, 1021, 1022};
}  // namespace PropertyControl
