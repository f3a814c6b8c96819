#pragma once

#include <filesystem>
#include <vector>

struct TabData;

// What must not be deleted unseen in the folders in which other programs have the archive's entries. Those of an entry
// that came from another archive lie in the work folder of that.
std::vector<std::filesystem::path> WorkOf(const TabData& tab);

// Whether closing the archive now would lose something.
bool HoldsUnsavedWork(TabData& tab);
