#pragma once

class SettingsPage;

SettingsPage* MakeCustomPage();   // clicking, the navigation sound, how long warnings stay
SettingsPage* MakeGeneralPage();  // the tree of switches and the list of recent files
