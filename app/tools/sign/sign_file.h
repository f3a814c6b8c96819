#pragma once

#include <string>

class QWidget;

// Signs a Windows program, a cabinet or an app package, after a dialog that proposes what the settings say; without a
// display with the settings alone, and a password from the terminal or standard input. True when the file is signed.
// Every failure has been told.
bool SignProgramFile(QWidget* owner, const std::string& file);

// The same, but asks for the file when none is given or its extension is not one that can be signed.
bool SignCodeFile(QWidget* owner, const std::string& file);
