#pragma once

#include <string>

// The file to open for a part of a split archive: "a.zip" for "a.z01", "a.7z.001" for "a.7z.002". Every other path, and a
// part whose first file is not beside it, comes back unchanged.
std::string archiveOfPart(const std::string& path);
