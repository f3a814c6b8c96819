#pragma once

#include <filesystem>
#include <vector>

// Puts the files into Data/rescued, each with what belongs to it, and adds to `rescued` where they lie now: what could
// not be moved, as on a full disk, is still in its work folder. False: some of it must stay where it is for now.
bool RescueAll(const std::vector<std::filesystem::path>& files, std::vector<std::filesystem::path>& rescued);
