#pragma once

#include <filesystem>

// Whether it is a symbolic link to a folder that it lies in. What such a folder holds would hold it again, without end.
bool LeadsUp(const std::filesystem::path& path);
