#pragma once

#include <optional>
#include <string>

#include "app/core/desktop.h"

class QWidget;

// Lets the user pick one of the installed programs for a file that the desktop knows no program for. Nothing when the
// user has cancelled, or has been told that there is none.
std::optional<AssociatedProgram> ChooseProgram(QWidget* owner, const std::string& fileName);
