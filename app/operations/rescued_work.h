#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Cleans the work folders of earlier runs and gives what these left unsaved, as CleanTempWorkFolders does. An archive
// that never got a name is called after the time of its last change. `clipboard` as for CleanTempWorkFolders. Takes its
// time: call it on a worker.
std::vector<std::filesystem::path> RescueLeftWork(const std::optional<std::vector<std::string>>& clipboard);
