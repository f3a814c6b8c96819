#pragma once

#include "engine/formats/disc/disc_file.h"
#include "engine/formats/disc/disc_tree.h"

bool IsUdf(const DiscFile& file);

// False when the file system is of a newer or damaged kind of which nothing could be read.
bool ReadUdfFolders(const DiscFile& file, DiscTree& tree);
