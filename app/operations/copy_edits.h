#pragma once

#include <string>
#include <vector>

#include "app/archiver/tab.h"

// Copies edited entries into a folder of the user's, under the names that they have in the archive now. Where the
// program that edits the file knows another one, and where several folders of the archive have the same, that is a free
// one. An older file that is there is asked about. False: not all have arrived, and the user knows.
bool CopyEditsTo(const std::string& folder, const std::vector<OpenedItem*>& items);
