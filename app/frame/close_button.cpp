/*
 * Draws a small cross as a button, with a rounded backdrop under the mouse; entering and leaving
 * schedule a repaint, which reads hover and pressed state afresh from the widget.
 */
#include "app/frame/close_button.h"

#include <QPainter>

void PaintCross(QPainter& painter, const QRect& place, QColor colour, bool hasMouse, bool isPressed) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    if (hasMouse) {
        colour.setAlphaF(isPressed ? 0.3F : 0.15F);
        painter.setPen(Qt::NoPen);
        painter.setBrush(colour);
        painter.drawRoundedRect(place, 3, 3);
    }
    // The backdrop branch leaves this same colour at 0.15 or 0.3, so the alpha is set again for
    // the strokes.
    colour.setAlphaF(hasMouse ? 1.0F : 0.7F);
    painter.setPen(QPen(colour, 1.4, Qt::SolidLine, Qt::RoundCap));
    // Going through QRectF gives the true centre: (9, 9) for an 18 by 18 rect at the origin, where
    // QRect::center() gives (8, 8).
    const QPointF middle = QRectF(place).center();
    constexpr qreal arm = 3.5;
    painter.drawLine(middle + QPointF(-arm, -arm), middle + QPointF(arm, arm));
    painter.drawLine(middle + QPointF(-arm, arm), middle + QPointF(arm, -arm));
    painter.restore();
}

CloseButton::CloseButton(const QString& name, QWidget* parent) : QAbstractButton(parent) {
    setFocusPolicy(Qt::NoFocus);
    setToolTip(name);
    setAccessibleName(name);
    QSizePolicy room(QSizePolicy::Fixed, QSizePolicy::Fixed);
    room.setRetainSizeWhenHidden(true);  // nothing moves when it appears
    setSizePolicy(room);
    // Gives the button a usable size even when no layout manages it.
    resize(sizeHint());
}

QSize CloseButton::sizeHint() const {
    return {18, 18};
}

void CloseButton::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    PaintCross(painter, rect(), palette().color(QPalette::WindowText), underMouse(), isDown());
}

void CloseButton::enterEvent(QEnterEvent* event) {
    update();
    QAbstractButton::enterEvent(event);
}

void CloseButton::leaveEvent(QEvent* event) {
    update();
    QAbstractButton::leaveEvent(event);
}
