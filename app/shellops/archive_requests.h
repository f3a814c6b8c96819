#pragma once

#include <string>
#include <vector>

#include "app/shellops/requests.h"

// Requests for one archive that need no window. Each gets what stands behind its switch, tells every failure and gives
// the exit code.
int ExtractToFolderFromShell(const std::vector<std::string>& arguments);  // archive, folder, entries (none: all)
int ExtractFromShell(const std::vector<std::string>& arguments);          // archives; asks where to without a folder
int ExtractHereFromShell(const std::vector<std::string>& arguments);      // "/n" (no folder for each), folder, archives
int TestArchivesFromShell(const std::vector<std::string>& arguments);     // archives; behind "-a" with the log window
int ListArchiveFromShell(const std::vector<std::string>& arguments);      // archive
int RepairArchiveFromShell(const std::vector<std::string>& arguments);    // archive
int EncryptZipFromShell(const std::vector<std::string>& arguments);       // archives
int DecryptZipFromShell(const std::vector<std::string>& arguments);       // archives
int SplitFromShell(const std::vector<std::string>& arguments);            // any file, or none: the dialog asks
// Both begin with the wishes "/A:22" (format) and "/P" (password).
int StoreFromShell(const std::vector<std::string>& arguments);      // archive, files and folders
int StoreEachFromShell(const std::vector<std::string>& arguments);  // folder, files and folders: an archive for each
// "Compress" in the file manager: files and folders behind the same wishes, the creation dialog, and the window only
// when the new archive is to be opened.
RequestAnswer CreateFromShell(const std::vector<std::string>& arguments);
