#pragma once

#include <sys/stat.h>

// Who may use a file beyond its mode (an access list). Disks that keep none have nothing to do.

// Gives the new file the list of the old one, or none when that has none, whatever the folder hands down.
void TakeAccessList(int from, int to);

// For a new file that could not get the owner or the group of the old one: they keep their rights by name.
void KeepFormerOwners(int file, const struct stat& old);
