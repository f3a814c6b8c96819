/*
 * Sends mouse and key events to a date field and checks that three ways of writing one date give
 * the same value, whether a click or selectAll() came before the typing.
 */
#include "app/widgets/date_typing.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDateTimeEdit>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMouseEvent>

namespace {

void type(QWidget& edit, const QString& text) {
    for (const QChar letter : text) {
        QKeyEvent press(QEvent::KeyPress, letter.unicode(), Qt::NoModifier, QString(letter));
        QApplication::sendEvent(&edit, &press);
    }
}

void clickIntoTheYear(QWidget& line) {
    // Four pixels more than the width of "20", which aims at the middle of a four-digit year at
    // the start of the line.
    const QPointF place(line.fontMetrics().horizontalAdvance("20") + 4, line.height() / 2.0);
    for (const auto kind : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        QMouseEvent event(kind, place, line.mapToGlobal(place), Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(&line, &event);
    }
    // What the click has queued runs here, before the first key arrives.
    QApplication::processEvents();
}

}  // namespace

TEST(DateTyping, ADateArrivesAsItWasTyped) {
    for (const char* text : {"2001/02/03", "20010203", "2001-2-3"}) {
        for (const bool clicks : {true, false}) {
            QDateEdit edit(QDate(2024, 11, 30));
            edit.setDisplayFormat("yyyy/MM/dd");
            MakeTypable(&edit);
            edit.show();
            if (clicks)
                clickIntoTheYear(*edit.findChild<QLineEdit*>());
            else
                edit.selectAll();
            type(edit, text);
            // Makes the field read its text now, so that date() is up to date below.
            edit.interpretText();
            EXPECT_EQ(edit.date(), QDate(2001, 2, 3)) << text << clicks;
        }
    }
}
