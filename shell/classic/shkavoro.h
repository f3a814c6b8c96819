#pragma once

#include <stddef.h>

// The menu for a file manager, as C functions. The library lives in a foreign process: no function throws, shows a
// window or waits for a slow disk. What an item does happens in kavshell. Texts are UTF-8 with "&" before the access
// key, paths are bytes. `keys` are bits: 1 Ctrl, 2 Shift.

#define SHKAVORO_EXPORT extern "C" __attribute__((visibility("default")))

struct KavoroMenu;

struct KavoroMenuItem {
    const char* text;  // empty for a separator; valid until the menu is closed
    const char* help;
    int depth;   // 0 in the file manager's own menu; the items of a submenu follow it, one deeper
    int isMenu;  // it has a submenu
    int enabled;
    int checked;  // -1 for an item without a check mark
};

// Starts to read the settings, so that they are there for the first menu.
SHKAVORO_EXPORT void KavoroMenuPrepare();

// The menu for `count` selected items, of which only the first is looked at. When the disk does not answer in time, its
// name and `isFolder` decide. `dropFolder` is where a drag with the right button ended, else null. `keys` are those
// held while the menu opens. Null when memory runs out.
SHKAVORO_EXPORT KavoroMenu* KavoroMenuOpen(const char* first, int isFolder, size_t count, const char* dropFolder,
                                           unsigned keys);

// 0 behind the last item.
SHKAVORO_EXPORT int KavoroMenuItemAt(const KavoroMenu* menu, size_t index, KavoroMenuItem* item);

// Runs the item for the selected paths, each closed by a zero byte. A file manager that builds its menus ahead of time
// gives the keys here; they never make an item delete anything. 0 when nothing was started.
SHKAVORO_EXPORT int KavoroMenuRun(const KavoroMenu* menu, size_t index, const char* paths, size_t size, unsigned keys);

SHKAVORO_EXPORT void KavoroMenuClose(KavoroMenu* menu);

// The page among the properties of a single archive. Its texts are the title, the explanation and then one for each
// button; null behind the last.
SHKAVORO_EXPORT int KavoroHasSettingsPage(const char* path);
SHKAVORO_EXPORT const char* KavoroSettingsText(size_t index);
SHKAVORO_EXPORT int KavoroSettingsPress(size_t button);
