#pragma once

#include <optional>
#include <string>
#include <vector>

#include "shell/menu/menu_choice.h"
#include "shell/menu/menu_settings.h"
#include "shell/menu/selection_type.h"

// A menu is decided by the first selected item and the number of items, so its time does not grow with the selection.
struct Selection {
    std::string first;
    size_t count = 1;
    bool isFolder = false;
    SelectionType type = SelectionType::Other;  // Unreadable also for an item that is gone
    bool readOnly = false;
    std::string freeName;    // of the default archive, without extension; empty when nobody has looked
    std::string dropFolder;  // where a drag with the right button ended; empty for the ordinary menu
    unsigned keys = 0;
};

// Fills in what only the disk knows of the first item and its folder.
Selection LookAtSelection(Selection selection, const MenuSettings& settings);

struct MenuItem {
    std::string text;  // "&" marks the access key; empty for a separator
    std::string help;
    MenuChoice choice;
    bool enabled = true;
    std::optional<bool> checked;
    std::vector<MenuItem> items;  // of a submenu
};
using MenuItems = std::vector<MenuItem>;

// After a drag only the items that work "here", in the folder of the drop. The ordinary menu has those that
// extract and create too, for the folder of the selection.
MenuItems QueryContextMenu(const Selection& selection, const MenuSettings& settings);
