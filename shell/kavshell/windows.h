#pragma once

#include <QPoint>
#include <optional>

#include "shell/menu/context_menu.h"

unsigned HeldKeys();

// The menu as a pop-up, with one more item that asks for the settings page.
struct PopUpAnswer {
    std::optional<MenuChoice> choice;
    bool wantsSettings = false;
};
PopUpAnswer ShowPopUp(const MenuItems& items, QPoint place);

// The items of a submenu below its title, which may say that they delete.
std::optional<MenuChoice> ShowSubmenuAlone(const MenuItem& submenu, QPoint place);

// "Kavoro の設定": two buttons that start the options and the associations.
void ShowPropDlg();
