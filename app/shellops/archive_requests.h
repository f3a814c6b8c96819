#pragma once

#include <string>
#include <vector>

// Requests for one archive that need no window. Each gets what stands behind its switch, tells every failure and gives
// the exit code.
int ExtractToFolderFromShell(const std::vector<std::string>& arguments);  // archive, folder, entries (none: all)
int TestArchiveFromShell(const std::vector<std::string>& arguments);      // archive
int ListArchiveFromShell(const std::vector<std::string>& arguments);      // archive
