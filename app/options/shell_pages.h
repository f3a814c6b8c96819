#pragma once

#include <functional>
#include <string>

class SettingsPage;

// The group "シェルエクステンション". What lies outside the settings (launchers, menu files, file types) is the
// installer's work, so these pages start it.

SettingsPage* MakeShellPage();
SettingsPage* MakeAssociationsPage();

// The first of them with another way to run the installer with a switch.
SettingsPage* MakeShellPageWith(std::function<void(const std::string& request)> runInstaller);

// Control numbers. The fourth tab has a 1004 of its own.
namespace ShellPage {
constexpr int Enabled = 1832, Details = 1156, Tabs = 1292, DefaultFormat = 1004, Sound = 1998, PlaySound = 2000,
              ChooseSound = 1293, Decode = 1058, SubMenu = 1286, SubMenuTitle = 1006, FixedCommands = 1066, Icon = 1081,
              CreateHere = 1018, HereFormats = 1521, SendToItems = 1002, SendToSplit = 1039, DesktopItems = 1004,
              Associations = 1860, DefaultPrograms = 1861;
}
