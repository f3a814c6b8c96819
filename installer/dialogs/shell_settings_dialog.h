#pragma once

#include <QWidget>

#include "installer/core/choices.h"

// "シェルエクステンション詳細設定": the items of the file managers' menus and the launchers that take dropped files. At
// OK it stores the settings, sets choices.fixedCommands and answers true; the files are the caller's to bring in line.
bool AskShellSettings(InstallChoices& choices, QWidget* owner);
