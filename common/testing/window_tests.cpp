// Added to test programs that show windows: one QApplication on the offscreen platform for all tests.

#include "common/testing/window_tests.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QTimer>

#include "common/testing/test_main.h"

int runTestsWithWindows(int& count, char** arguments) {
    QApplication application(count, arguments);
    return RUN_ALL_TESTS();
}

void WhenDialogOpens(std::function<void(QWidget*)> act) {
    auto* timer = new QTimer(qApp);
    const QWidget* before = QApplication::activeModalWidget();
    QObject::connect(timer, &QTimer::timeout, qApp, [timer, before, act = std::move(act)] {
        QWidget* dialog = QApplication::activeModalWidget();
        if (!dialog || dialog == before || !dialog->isVisible() || dialog->inherits("ProgressDialog")) return;
        timer->stop();
        timer->deleteLater();
        act(dialog);
    });
    timer->start(1);
}

bool WaitFor(const std::function<bool()>& done) {
    QElapsedTimer waited;
    for (waited.start(); !done() && waited.elapsed() < 5000;) QApplication::processEvents(QEventLoop::AllEvents, 20);
    return done();
}

void PressKey(QWidget* widget, int key) {
    QKeyEvent press(QEvent::KeyPress, key, Qt::NoModifier), release(QEvent::KeyRelease, key, Qt::NoModifier);
    QApplication::sendEvent(widget, &press);
    QApplication::sendEvent(widget, &release);
}
