#pragma once

#include <QWidget>

#include "installer/core/choices.h"

// "拡張子別アイコンの変更": an icon for each chosen kind, among Kavoro's own or from a picture, an icon file or a
// Windows program. At OK it changes choices.icons and choices.pictures.
void AskKindIcons(InstallChoices& choices, QWidget* owner);
