#pragma once

#include <sys/stat.h>

// Who may use a file beyond its mode (an access list). Disks that keep none have nothing to do.

bool HasAccessList(int file);

// Gives the new file the list of the old one, or none when that has none, whatever the folder hands down. `from` may be
// a descriptor that only names its file (O_PATH), as may that of HasAccessList.
void TakeAccessList(int from, int to);

// For a new file that could not get the owner or the group of the old one: they keep their rights by name.
void KeepFormerOwners(int file, const struct stat& old);
