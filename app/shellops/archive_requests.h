#pragma once

#include "app/shellops/job.h"

// Requests about archives that are there. Each tells every failure and gives the exit code.
int ExtractToFolderFromShell(CFromExt& job);  // archive, folder, entries (none: all)
int TestArchivesFromShell(CFromExt& job);     // archives
int ListArchiveFromShell(CFromExt& job);      // archive
int RepairArchiveFromShell(CFromExt& job);    // archive
int EncryptZipFromShell(CFromExt& job);       // archives
int DecryptZipFromShell(CFromExt& job);       // archives
int RecompressOffice(CFromExt& job);          // documents
int SplitFromShell(CFromExt& job);            // any file, or none: the dialog asks
