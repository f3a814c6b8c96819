#pragma once

#include <span>
#include <string>
#include <vector>

#include "app/archiver/tab.h"

// What other programs have of archives, as a file for whoever goes on with these: another window, or a later run of the
// same build. Of the tabs it keeps the archive's path and state, the work folder and the copies.

// False: the disk is full.
bool WriteCopyList(const std::string& file, std::span<TabData> archives);
// Nothing unless the list is whole: what half of it lacks would pass for files that were made beside the entries.
std::vector<TabData> ReadCopyList(const std::string& file);
