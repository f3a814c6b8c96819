// Added to test programs that show windows: one QApplication on the offscreen platform for all tests.

#include "common/testing/window_tests.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QElapsedTimer>
#include <QGroupBox>
#include <QKeyEvent>
#include <QKeySequence>
#include <QLabel>
#include <QPointer>
#include <QThread>
#include <QTimer>
#include <map>

#include "common/testing/test_main.h"

// Takes the place of the weak definition beside main, which runs the tests without a QApplication.
int runTestsWithWindows(int& count, char** arguments) {
    // Offscreen windows know no drags, those of the smallest platform do.
    if (testing::GTEST_FLAG(filter).find("WithDrags.") != std::string::npos)
        qputenv("QT_QPA_PLATFORM", "minimal:enable_fonts");
    // Reads QT_QPA_PLATFORM while it is made, so the variable has to be set before.
    QApplication application(count, arguments);
    return RUN_ALL_TESTS();
}

// The timer asks every millisecond from the event loop, so `act` runs inside the dialog's own loop
// while the call that opened it still waits.
void WhenDialogOpens(std::function<void(QWidget*)> act) {
    auto* timer = new QTimer(qApp);
    const QPointer<QWidget> before = QApplication::activeModalWidget();  // the next one may get its address
    QObject::connect(timer, &QTimer::timeout, qApp, [timer, before, act = std::move(act)] {
        QWidget* dialog = QApplication::activeModalWidget();
        if (!dialog || dialog == before || !dialog->isVisible() || dialog->inherits("ProgressDialog")) return;
        // Stopped before `act`, which may run an event loop itself and would be called again from
        // there. The timer is in the middle of its own signal, so it is deleted later.
        timer->stop();
        timer->deleteLater();
        act(dialog);
    });
    timer->start(1);
}

bool WaitFor(const std::function<bool()>& done) {
    constexpr int longest = 60'000, slice = 20;  // milliseconds
    QElapsedTimer waited;
    // Asks before the first slice, so what already holds needs no events.
    for (waited.start(); !done(); QThread::msleep(1)) {  // which leaves the processor to whom it waits for
        if (waited.hasExpired(longest)) return false;
        QApplication::processEvents(QEventLoop::AllEvents, slice);
    }
    return true;
}

void PressKey(QObject* widgetOrWindow, int key) {
    QKeyEvent press(QEvent::KeyPress, key, Qt::NoModifier), release(QEvent::KeyRelease, key, Qt::NoModifier);
    QApplication::sendEvent(widgetOrWindow, &press);
    QApplication::sendEvent(widgetOrWindow, &release);
}

std::string SharedAccessLetters(const QWidget* window) {
    std::map<QString, QStringList> texts;
    for (const QWidget* part : window->findChildren<QWidget*>()) {
        const auto* label = qobject_cast<const QLabel*>(part);
        const bool isNamed = qobject_cast<const QAbstractButton*>(part) || (label && label->buddy());
        // Other parts, such as group boxes, may have a title. A label without a buddy has none and
        // drops out, as its letter leads nowhere.
        const QString text = part->property(isNamed ? "text" : "title").toString();
        // "&Open" gives "Alt+O", and a text without a letter gives an empty string.
        const QString letter = QKeySequence::mnemonic(text).toString();
        // Asks whether the part would show with the window, which may itself still be hidden.
        if (!letter.isEmpty() && part->isVisibleTo(window)) texts[letter] << text;
    }
    QStringList shared;
    for (const auto& [letter, sharing] : texts) {
        if (sharing.size() > 1) shared << sharing;
    }
    return shared.join('\n').toStdString();
}
