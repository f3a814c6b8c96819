#pragma once

#include <chrono>
#include <functional>
#include <optional>

#include "shell/menu/context_menu.h"

// All that a menu needs from disks. Threads of their own fetch it, so that a file manager never hangs with a mount.

struct Look {
    Selection selection;
    MenuSettings settings;
};

// Returns within `patience`. What is not there by then is guessed: the item's type by its name, the settings as they
// were last read. Nothing when Kavoro has been removed since the file manager loaded this library.
std::optional<Look> QuickLook(
    const Selection& selection, std::chrono::milliseconds patience,
    const std::function<Selection(Selection, const MenuSettings&)>& lookAtDisk = LookAtSelection);

void PrepareQuickLook();
