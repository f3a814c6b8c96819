#pragma once

#include <filesystem>

// Whether an item of that path would get a place of its own: it is to lie in the desktop's folder, is not there yet,
// and the setting ShellExt/FDragDrop is on.
bool CanPlaceDesktopIcon(const std::filesystem::path& item);

// Makes the icon of such an item appear near that point of the screen. Call it BEFORE the item is made, because a
// desktop does not move an icon that it already shows. Cinnamon and MATE obey. Nothing happens for other items, on
// other desktops and without gvfs; no failure is worth a message.
void PlaceDesktopIcon(const std::filesystem::path& item, int x, int y);
