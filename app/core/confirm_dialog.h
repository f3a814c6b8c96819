#pragma once

#include <string>

class QWidget;

// A question that can be switched off for the next time: before a program from an archive is run, or, without a file,
// before the history of extraction folders is cleared. Gives Button::Ok or Cancel; the caller asks only while the
// setting (Option/ExecuteMsg, HistDelMsg) is 0.
int ConfirmDlgProc(QWidget* owner, const std::string& file = {});
