#pragma once

#include <string>
#include <vector>

class CBudSfxSetOpt;
class QWidget;

// The names of the saved settings; the current one is among them even when it has not been saved yet.
std::vector<std::string> SfxSettingNames(const CBudSfxSetOpt& build);

// Adds, renames and deletes named settings. When the current one is deleted, the first takes its place.
void EditSfxSettingNames(QWidget* owner, CBudSfxSetOpt& build);
