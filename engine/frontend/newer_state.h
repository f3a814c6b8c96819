#pragma once

#include "engine/frontend/change_plan.h"

// What a file on disk is to the entry of its name, for the rules that replace only older states.

// By its time, or because something has changed it since the writing of the archive began. That may read the file.
bool IsNewerState(const NewItem& coming, const ArcEntry& there, FileTime archiveBegun, EngineRun& run);

// Of the same time and with the same contents. Only what has a CRC-32 can tell, or an empty file. That may read the
// file.
bool IsSameState(const NewItem& coming, const ArcEntry& there, EngineRun& run);

// Summer time, another zone or rounding makes all files on a FAT disk older than their entries, or than DOS times of
// these. They don't count.
bool IsOlderState(const NewItem& coming, const ArcEntry& there);

// A former version was put back, or one was renamed over the newer one. Where it has been since before the entry's time
// the entry was edited, or is another computer's.
bool WasPutBack(const NewItem& coming, const ArcEntry& there);

// Two settings give the archive an older time than that of its writing. Its disk knows when it got that.
FileTime ArchiveWritten(const EngineRun& run);

// A large archive takes hours, and what changes a file meanwhile may come after that file was read. The disk knows when
// it got the new archive. Some servers give it the time of the one whose name it took, and programs that write into an
// old archive leave it that one's: those are from another day, and the time of the last writing stands for them.
FileTime ArchiveBegun(const EngineRun& run);
