#pragma once

#include <string>
#include <vector>

#include "shell/commands/command_lines.h"

// Files were dropped on the target: one of the three launchers, named by ".KavoroCompress", ".KavoroExtract" or
// ".KavoroDivision", or else an archive, to which they are added and with `move` moved. A launcher that is opened
// without files shows its options.
StartTrouble RunDrop(const std::string& target, const std::vector<std::string>& paths, bool move);
