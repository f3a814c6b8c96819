#pragma once

#include <string>
#include <vector>

class QWidget;

// The dialog in which commands for the 7-Zip console program are typed and run. It begins with a command for the files,
// if there are any. Relative paths begin in `folder`; empty: the current one. False: the program is missing, as the
// user has been told.
bool ShowCommandDialog(QWidget* owner, const std::vector<std::string>& files, const std::string& folder = {});
