#pragma once

#include <string>
#include <string_view>

constexpr int MostLinksInPath = 40;  // the system follows no more

// Whether a symbolic link at `place` below the open folder, with this target, stays below that folder. The way is
// followed on the disk as the system would, through the links that are there. Behind something that does not exist
// the way may only go down: ".." could lead anywhere once a link has taken that name. A full path counts as inside when
// it begins with the folder's own, or with `name`: what the user calls the folder, perhaps through links of his. One to
// /dev/null, as switched off services and histories are, counts as inside: nothing can be put there.
bool LinkStaysInside(int folder, const std::string& name, const std::string& place, std::string_view target);
