/*
 * Checks which second clicks are swallowed after a dialog has closed or a menu has opened, and
 * which still count. The clicks are made up with their own timestamps, so that no test has to wait
 * and the limits can be hit exactly.
 */
#include "common/look/double_clicks.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QMenu>
#include <QMouseEvent>
#include <QPushButton>
#include <QStyleHints>
#include <QWindow>

#include "common/look/message_box.h"
#include "common/testing/window_tests.h"

namespace {

// Sends to the QWindow, not to the widget, because the filter looks only at events whose receiver
// is a window. The place is on the screen and is translated for that window.
void click(const QWidget& target, const QPoint& screenPlace, int time) {
    QWindow* const window = target.window()->windowHandle();
    const QPoint place = window->mapFromGlobal(screenPlace);
    for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        // A release reports the buttons still held after it, here none.
        const Qt::MouseButtons held = type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton;
        QMouseEvent event(type, place, screenPlace, Qt::LeftButton, held, Qt::NoModifier);
        event.setTimestamp(static_cast<quint64>(time));
        QApplication::sendEvent(window, &event);
    }
}

}  // namespace

TEST(DoubleClicks, EndWithTheDialogThatTheFirstClickCloses) {
    EndDoubleClicksWithDialogs();
    const int interval = QGuiApplication::styleHints()->mouseDoubleClickInterval();
    const struct {
        int later, beside, counting;
    } cases[] = {{interval / 2, 1, 0}, {interval, 0, 1}, {interval / 2, 50, 1}};
    int time = 1;
    for (const auto& [later, beside, counting] : cases) {
        QPushButton below;
        int clicks = 0;
        QObject::connect(&below, &QPushButton::clicked, [&] { ++clicks; });
        below.setGeometry(0, 0, 2000, 2000);
        below.show();
        QPoint place;
        // Has to be set up before the box opens, because AppMessageBox returns only when it is
        // answered.
        WhenDialogOpens([&](QWidget* box) {
            const auto* const yes = Control<QPushButton>(box, Button::Yes);
            place = yes->mapToGlobal(yes->rect().center());
            click(*yes, place, time);
        });
        EXPECT_EQ(AppMessageBox("?", Box::YesNo, &below), Button::Yes);
        click(below, place + QPoint(beside, 0), time + later);
        EXPECT_EQ(clicks, counting) << later << " " << beside;
        // Far beyond the interval, so that the next clicks can't be taken for the second half of
        // these.
        time += 10 * interval;
        click(below, place, time);
        // Only a millisecond later at the same place, but no dialog has closed in between, so it
        // counts too.
        click(below, place, time + 1);
        EXPECT_EQ(clicks, counting + 2) << "both were meant for this window";
        time += 10 * interval;
    }
}

TEST(DoubleClicks, ChooseNothingFromTheMenuThatTheFirstClickOpens) {
    EndDoubleClicksWithDialogs();
    const int interval = QGuiApplication::styleHints()->mouseDoubleClickInterval();
    QPushButton title;
    QMenu menu;
    int chosen = 0;
    QObject::connect(menu.addAction("ツールバー"), &QAction::triggered, [&] { ++chosen; });
    // Opens at the press, as menu titles do, so the release and the second click already find the
    // menu under the mouse.
    QObject::connect(&title, &QPushButton::pressed, [&] { menu.popup(title.pos()); });
    title.setGeometry(0, 0, 500, 500);
    title.show();
    // The middle of where the menu will be, which also lies on the title.
    const QPoint place = title.pos() + QRect(QPoint(), menu.sizeHint()).center();
    int time = 1000 * interval;  // long after other tests
    for (const int later : {interval / 2, interval}) {
        click(title, place, time);
        ASSERT_TRUE(menu.isVisible());
        click(menu, place, time + later);
        // After half the interval nothing is chosen yet; after the whole one the count is 1.
        EXPECT_EQ(chosen, later == interval) << later;
        menu.close();
        time += 10 * interval;
    }
}
