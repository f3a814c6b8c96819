#pragma once

#include <functional>

#include "installer/core/choices.h"

class QWidget;

enum class WizardPages { All, AssociationsOnly };

// Lets the user edit the choices. `finish` does the work when 完了 is pressed, with the wizard as the owner of its
// messages; its false keeps the wizard open for another try. True when the work was done.
bool RunInstallWizard(WizardPages pages, InstallChoices& choices, const std::function<bool(QWidget* owner)>& finish);

// The numbers of the pages and of their controls.
namespace Wizard {
constexpr int DestinationPage = 107, AssociationPage = 108, OtherSettingsPage = 109, ReadyPage = 110;
constexpr int Folder = 1010, Browse = 1009, ShellExt = 1000, ShellSettings = 1014;
constexpr int ChangeAssociations = 1028, CheckAll = 1045, Icons = 1029, OpenExtract = 1061, BrowseFolder = 1062;
constexpr int DesktopShortcut = 1006, SendToShortcut = 1007, ProgramMenu = 1033, FindItem = 1038, AskUpdate = 1053;
}  // namespace Wizard
