#pragma once

#include <optional>

// What docks and task bars show on the program's icon: how much of the work is done, from 0 to 1, or nothing. KDE's
// task bar and Ubuntu's dock read it. May be called as often as there is news.
void ShowDockProgress(std::optional<double> part);
