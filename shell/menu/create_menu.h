#pragma once

#include <optional>

#include "shell/menu/context_menu.h"

// "ここに書庫を作成" with its check items and formats; nothing when the settings leave it no format.
std::optional<MenuItem> BuildCreateArchiveSubmenu(const Selection& selection, const MenuSettings& settings);

// "ここに 'name.zip' を作成" for the default format, with the name that the main program will choose when it is free.
// Nothing when that is the selected file itself.
std::optional<MenuItem> BuildDefaultArchiveItem(const Selection& selection, const MenuSettings& settings);
