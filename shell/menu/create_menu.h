#pragma once

#include <optional>

#include "shell/menu/context_menu.h"

// "ここに書庫を作成" with its check items and formats; nothing when the settings leave it no format.
std::optional<MenuItem> BuildCreateArchiveSubmenu(const Selection& selection, const MenuSettings& settings);

// The name that the main program will choose for an archive of the default format, without its extension. It looks at
// the folder.
std::string FreeNameOfDefaultArchive(const Selection& selection, const MenuSettings& settings);

// "ここに 'name.zip' を作成" for the default format, with the selection's free name, or the usual one without that.
// Nothing when that is the selected file itself.
std::optional<MenuItem> BuildDefaultArchiveItem(const Selection& selection, const MenuSettings& settings);
