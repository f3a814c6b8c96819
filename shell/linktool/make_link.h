#pragma once

#include <string>
#include <vector>

// symtie makes links, and asks for another name when one is taken.
//
//   symtie [/H | /J | /D] [/point:X:Y] [--] LINK TARGET
//   symtie [/J | /D] [/point:X:Y] [--] FOLDER @LIST
//
// /H makes a hard link to a file, /J links only folders, /D changes nothing; only the first of them counts. On the
// desktop the link's icon appears at the point. A line of the list file (docs/requests.md) is a target, whose name the
// link gets, or a quoted name, a blank and the target. No such name leads out of the folder.
// Exit codes: 0 done, 1 failed or cancelled, 2 called wrongly.
int MakeLinkMain(const std::vector<std::string>& arguments);
