#pragma once

#include <string>
#include <vector>

#include "common/archives/command.h"

// What names mean on disk when they are added: a Tree is itself and everything below it, a Pattern what matches in its
// folder. Names are relative to the base folder or absolute. A name that is not there stays, so that its absence
// is told.
std::vector<ArcName> findSources(const std::string& baseFolder, const std::vector<ArcName>& typed);
