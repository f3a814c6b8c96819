#pragma once

#include <QtGlobal>
#include <functional>

// What Qt tells on standard error, without what users need not know. Call it before a QApplication is made: one that
// finds no display then ends the program with our words and 1 in place of a core dump.
void FilterQtMessages();

// While it lives, `act` is called once when the display has gone, as at a logout under Wayland: Qt only tells that,
// and ends the program at once. FilterQtMessages must have been called.
class AtLossOfDisplay {
public:
    explicit AtLossOfDisplay(std::function<void()> act);
    ~AtLossOfDisplay();
    Q_DISABLE_COPY_MOVE(AtLossOfDisplay)
};
