#pragma once

#include <QAbstractButton>
#include <QString>
#include <QWidget>
#include <functional>
#include <string>

// Does something with the next dialog that opens. Set up before the call that opens it.
void WhenDialogOpens(std::function<void(QWidget* dialog)> act);

// The control with that number; a test that asks for a missing one ends there.
template <typename Kind = QWidget>
Kind* Control(const QWidget* dialog, int number) {
    Kind* found = dialog->findChild<Kind*>(QString::number(number));
    if (!found) qFatal("no control %d", number);
    return found;
}
inline void Press(const QWidget* dialog, int number) {
    Control<QAbstractButton>(dialog, number)->click();
}

// Lets the windows live until that is so. False after a minute, which only a failure reaches.
bool WaitFor(const std::function<bool()>& done);

void PressKey(QObject* widgetOrWindow, int key);  // a QWindow gets it as from the desktop

// The visible controls that share an access letter, one below the other; empty when each has its own.
std::string SharedAccessLetters(const QWidget* window);
