#pragma once

#include <QByteArray>

class QWidget;

// Shows the window, also a minimised one, and gives it the keyboard. Wayland grants that to a program in the background
// only for a token, which a second start has from its launcher and passes on.
void BringToFront(QWidget& window, const QByteArray& token = {});
