#pragma once

class QWidget;

// Dialog 100: the versions of the program, the system, our modules and the outside libraries.
void ShowAboutDialog(QWidget* owner);

namespace AboutControl {
constexpr int SystemIcon = 1158, Help = 1159, Title = 1250, CopyInfo = 1251, Libraries = 1252, System = 1253,
              Browser = 1254, Modules = 1258, LastCheck = 1361, ProgramIcon = 1509, Legal = 1716;
// The items of the libraries' menu.
constexpr int ShowFile = 1, ShowPackages = 2, OpenPage = 3, Update = 4, Readme = 5;
}  // namespace AboutControl
