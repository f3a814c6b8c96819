#pragma once

class SettingsPage;

SettingsPage* MakeColoursPage();  // light or dark, the list's font and special colours, the tool bar's pictures
SettingsPage* MakeTabsPage();
SettingsPage* MakeWindowPage();  // how list, tree and menus behave
