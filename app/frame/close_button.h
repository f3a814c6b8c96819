/*
 * Declares a painter for a cross that takes its hover and press state as arguments, and a button
 * that handles its own size, painting, enter and leave.
 */
#pragma once

#include <QAbstractButton>

// The small cross that closes something.
void PaintCross(QPainter& painter, const QRect& place, QColor colour, bool hasMouse, bool isPressed);

class CloseButton : public QAbstractButton {
    Q_OBJECT

public:
    CloseButton(const QString& name, QWidget* parent = nullptr);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;
};
