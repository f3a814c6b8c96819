#pragma once

#include <filesystem>
#include <set>
#include <vector>

#include "common/files/clean_work_folders.h"

// Cleans the work folders of earlier runs and gives what these left unsaved, as CleanTempWorkFolders does. An archive
// that never got a name is called after the time of its last change. Takes its time: call it on a worker.
// `closed` are the window's ClosedCopies::laidFolders().
std::vector<std::filesystem::path> RescueLeftWork(const Cleaning& cleaning,
                                                  const std::set<std::filesystem::path>& closed = {});
