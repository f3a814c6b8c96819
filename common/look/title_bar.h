#pragma once

class QWindow;

// Asks the desktop for a dark or an ordinary title bar. Under Wayland programs have no say in it.
void SetDarkTitleBar(const QWindow& window, bool dark);
