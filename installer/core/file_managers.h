#pragma once

#include <string>
#include <vector>

#include "installer/core/choices.h"
#include "installer/core/recorded_files.h"

// Adds the files by which file managers show our menus, also for those that are not installed yet. `icon` is that of
// the fixed commands.
void PlanFileManagerMenus(const InstallChoices& choices, const std::string& icon, std::vector<PlannedFile>& plan);

// The packages that the file managers of this machine lack to show the whole menu.
std::vector<std::string> MissingMenuPackages();

// Python compiles the loader into a folder beside it. This removes that for the loaders that are gone.
void RemoveCompiledLoaders();
