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

// Control numbers, beside those of MenuBox. Each tab counts by itself.
namespace ShellPage {
constexpr int Enabled = 1832, Details = 1156, Tabs = 1292;
constexpr int OpenFolder = 1151, FolderPerArchive = 1099, AskFolder = 1054, AskOnce = 1163;
constexpr int OpenArchive = 1055, AskBeforeAdding = 1057, ShowDialog = 1003, AskBeforeTrash = 1675, BelowFolder = 1640,
              Sound = 1998, PlaySound = 2000, ChooseSound = 1293, UpperCase = 1269, LowerCase = 1319, CaseAsName = 1321,
              DefaultFormat = 1004;
constexpr int SubMenuTitle = 1006, Icon = 1081;
constexpr int PlaceIcon = 1943, SendToItems = 1002;
constexpr int Associations = 1860, DefaultPrograms = 1861;
}  // namespace ShellPage
