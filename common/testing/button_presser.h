#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QPointer>
#include <QPushButton>
#include <functional>
#include <vector>

// For tests of work with a progress dialog, which ScriptedUser would close: presses each of the buttons in the first
// dialog that has it. A message that nobody expects fails the test.
class ButtonPresser : public QObject {
public:
    ButtonPresser() { startTimer(1); }

    std::vector<int> left;
    std::function<void(QWidget* dialog)> fill;  // before a button is pressed

private:
    void timerEvent(QTimerEvent*) override {
        QWidget* dialog = QApplication::activeModalWidget();
        if (!dialog || m_isPressing) return;
        const QPointer button = left.empty() ? nullptr : dialog->findChild<QPushButton*>(QString::number(left.front()));
        if (!button || button->window() != dialog) {
            if (dialog->accessibleDescription().isEmpty()) return;
            ADD_FAILURE() << "unexpected: " << dialog->accessibleDescription().toStdString();
            dialog->close();
            return;
        }
        left.erase(left.begin());
        if (fill) fill(dialog);
        // The button may open the next dialog, and a timer does not fire while its own event is being handled.
        m_isPressing = true;
        const auto press = [this, button] {
            m_isPressing = false;
            if (button) button->click();
        };
        QMetaObject::invokeMethod(this, press, Qt::QueuedConnection);
    }

    bool m_isPressing = false;
};
