#pragma once

#include <string>

#include "app/operations/carried_files.h"

// What macOS keeps beside a file's data, as old sounds and fonts have it, stands in an entry of its own that no list
// shows. It goes with the file's entry, so it has to follow one that moves to another archive. `stored`: how the files
// have come into that folder of the target. False: something could not follow; the user has been told.
bool CarryMacCompanions(const ArcFile& source, const CarriedFiles::Arrived& moved, const ArcFile& target,
                        const std::string& folder, const StoredFiles& stored, ArcOperation& operation);
