#pragma once

#include <filesystem>
#include <functional>
#include <string_view>
#include <system_error>
#include <vector>

#include "common/base/descriptor.h"

// Every run of a program keeps its work folders in a folder of its own. A file there stays locked for as long as the
// run lives, which tells the others whether it is over.

// Where the folders of the runs lie: usually, and for that purpose.
std::filesystem::path WorkPlace();
std::filesystem::path WorkPlaceFor(std::string_view purpose);

// That of this run, which is made when it is missing.
std::filesystem::path OwnRunFolder(const std::filesystem::path& place, std::error_code& reason);
bool IsOwnRun(const std::filesystem::path& run);
// At the end of the program. `tidy` gets each folder of this run, in which no other thread makes anything meanwhile.
// What it leaves there waits for CleanTempWorkFolders.
void EndOwnRuns(const std::function<void(const std::filesystem::path& run)>& tidy);

// Those that this machine may look after.
std::vector<std::filesystem::path> RunsIn(const std::filesystem::path& place);
// Whether the run's program is gone. Then nobody else gets the lock.
bool IsRunOver(const std::filesystem::path& run, Descriptor& lock);
// A run that has ended in the usual way leaves none.
bool HasLockFile(const std::filesystem::path& run);

// Whether a path from GetUniqueTempPath may be that of another machine with the same settings. Its programs cannot be
// seen here, nor its files when its cache lies on a disk of its own.
bool MayBeOtherMachines(const std::filesystem::path& file);
