#pragma once

#include <string>

#include "common/archives/kinds.h"

// Large archives may be cut into several files, their volumes.

// Those of a cabinet are named after it: a.cab is made as a001.CAB, a002.CAB ...
std::string CabVolumePath(const std::string& archive, size_t number);

// The file by which a new set is opened.
std::string FirstVolume(const std::string& archive, CompressFormat format);

// Where a set goes on: a002.CAB behind a001.CAB, a.part2.rar behind a.part1.rar, a.r00 behind a.rar. Empty when no
// volume has such a name.
std::string FollowingVolume(std::string volume);

// The first volume of the RAR set that this one belongs to, when it lies beside; else this one itself.
std::string BeginningOfRarSet(const std::string& volume);
