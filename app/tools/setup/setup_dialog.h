#pragma once

#include <string>
#include <vector>

class QWidget;

// Lets the user choose which of these entries to run. Empty: cancelled.
std::string ChooseSetupProgram(QWidget* owner, const std::vector<std::string>& entries);
