#pragma once

#include <vector>

#include "app/options/themes.h"

class QWidget;

// Adds, renames and deletes themes, in `themes` and at once in the settings. `selected` is a place in `themes` and
// follows its theme; it becomes 0 when that is deleted.
void EditThemeList(QWidget* owner, std::vector<Theme>& themes, int& selected);
