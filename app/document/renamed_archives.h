#pragma once

#include <map>
#include <string>
#include <vector>

#include "common/archives/probe.h"

// Among open archives with the stamps that they were listed with: those whose files, or a folder above them, have only
// got another name, as in a file manager, or have gone to a folder nearby, and the paths by then. Only what is certain:
// neither parts of a set, nor what other programs put aside when they save or keep two states of a file. Takes a moment
// when there are some.
std::map<std::string, std::string> FindRenamed(const std::vector<ArcFile>& open);
