#pragma once

#include <string>

#include "app/shellops/job.h"

// How a request reads its names.
struct NameRoles {
    size_t places;  // names in front of its items; into the last of them, or beside it, the request puts what it makes
    bool placeIsFolder;
    bool hasEntries;     // what stands behind the places are names in the archive
    bool takesPassword;  // by "/P"
};

// Who knows another program, or whose script no shell has read, writes words where this program has names: "-oFOLDER",
// "-pSECRET", "~/backup.zip". Taken as names, they would be made, and the script would be told a success. Says what is
// wrong with the first of them, and nothing for an ordinary call. A name that exists is always meant.
std::string ForeignWordIn(const CFromExt& job, const NameRoles& roles);
