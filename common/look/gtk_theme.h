#pragma once

#include <optional>

// Whether the desktop's GTK theme is dark. MATE and Xfce tell it in no other way, and Qt's palette stays light there.
// Nothing where Qt has not loaded GTK, which it does for these desktops only.
std::optional<bool> IsGtkThemeDark();

// Calls it on the window thread whenever the user has chosen another theme.
void WhenGtkThemeChanges(void (*changed)());

// GTK has a connection to the display of its own. When that breaks, it ends the program, and calls this before.
void WhenGtkLosesDisplay(void (*lost)());
