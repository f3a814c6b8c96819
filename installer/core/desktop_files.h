#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "installer/core/choices.h"
#include "installer/core/recorded_files.h"

// Every file outside the program's folder that these choices and the settings ask for: launchers, icons, the MIME
// package and the files of the file managers' menus. The product files must be in place.
std::vector<PlannedFile> PlanDesktopFiles(const InstallChoices& choices, bool dark);

// The MIME types of the chosen kinds.
std::set<std::string> ChosenTypes(const InstallChoices& choices);

std::filesystem::path OwnPicturePath(const std::string& kind);
std::filesystem::path DesktopShortcutPath();  // empty without a desktop folder
