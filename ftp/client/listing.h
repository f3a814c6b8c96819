#pragma once

#include <sys/stat.h>

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/files/times.h"

// One entry of a remote folder. Its texts are the server's own bytes.
struct RemoteItem {
    enum Kind : uint8_t { File, Folder, Link };
    std::string name, owner, group, linkTarget;
    std::optional<std::array<uint32_t, 2>> ids;  // of owner and group, by SFTP
    std::string permissions;                     // "drwxr-xr-x"; from a server in the DOS style "D--W"
    Kind kind = File;
    int64_t size = -1;  // -1: not known
    FileTime time = NoTime;
    bool tellsDayAlone = false;  // the time is the midnight before

    uint32_t mode() const;  // with the type bits; 0 when the server tells none
    bool isInDosStyle() const { return permissions.ends_with("--W"); }
};

// Listings give the server's local time, and for recent entries no year. Of older ones they tell the day alone, which
// is taken as it stands: such an entry is as old as that day here.
struct ListingClock {
    FileTime now = 0;
    int zone = 0;  // the server's, in minutes from UTC
};

// Reads a line in the style of "ls -l" or of DOS's "dir". Nothing for a line that is no entry.
std::optional<RemoteItem> ParseListingLine(std::string_view line, const ListingClock& clock);
// A folder with more entries is listed in part. Their memory would otherwise be the server's to choose.
constexpr size_t MostListed = 1'000'000;
// Entries whose names are not IsPlainName are left out, and all beyond MostListed.
std::vector<RemoteItem> ParseListing(std::string_view text, const ListingClock& clock);

// Reads what the command MLST tells of one item, but for its name: " type=file;size=1;modify=20240131120000; name".
std::optional<RemoteItem> ParseFacts(std::string_view line);

// Whether the name stays inside its folder: not empty, "." or "..", and without "/" or a zero byte.
bool IsPlainName(std::string_view name);

std::string PermissionText(uint32_t mode);  // "drwxr-xr-x"
// One hexadecimal digit for each class of users: "rwxr-xr-x" gives 0x755. Missing letters count as set.
int PermissionTextToBits(std::string_view letters);

// Every item gets `bits`, but for those in `kept`, which stay as it has them.
struct PermissionChange {
    uint32_t bits = 0, kept = 0;
};
