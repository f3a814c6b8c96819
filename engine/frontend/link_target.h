#pragma once

#include <string_view>

// Whether a symbolic link at `path` (relative to the destination) can only lead to places inside the destination. ".."
// counts only at the target's beginning, where the folders are known to be real ones: behind another link it could lead
// anywhere.
bool staysInside(std::string_view path, std::string_view target);
