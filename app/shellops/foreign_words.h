#pragma once

#include <string>

#include "app/shellops/job.h"

// Who knows another program, or whose script no shell has read, writes words where this program has names: "-oFOLDER",
// "-pSECRET", "~/backup.zip". Taken as names, they would be made, and the script would be told a success. Says what is
// wrong with the first of them, and nothing for an ordinary call. A name that exists is always meant. Only `places`
// names in front of the items are looked at, and the items for a password: others that are missing are told anyway.
std::string ForeignWordIn(const CFromExt& job, size_t places, bool takesPassword);
