#include "app/frame/close_button.h"

#include <QPainter>

CloseButton::CloseButton(const QString& name, QWidget* parent) : QAbstractButton(parent) {
    setFocusPolicy(Qt::NoFocus);
    setToolTip(name);
    setAccessibleName(name);
    QSizePolicy room(QSizePolicy::Fixed, QSizePolicy::Fixed);
    room.setRetainSizeWhenHidden(true);  // nothing moves when it appears
    setSizePolicy(room);
    resize(sizeHint());
}

QSize CloseButton::sizeHint() const {
    return {18, 18};
}

void CloseButton::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QColor colour = palette().color(QPalette::WindowText);
    if (underMouse()) {
        colour.setAlphaF(isDown() ? 0.3F : 0.15F);
        painter.setPen(Qt::NoPen);
        painter.setBrush(colour);
        painter.drawRoundedRect(rect(), 3, 3);
    }
    colour.setAlphaF(underMouse() ? 1.0F : 0.7F);
    painter.setPen(QPen(colour, 1.4, Qt::SolidLine, Qt::RoundCap));
    const QPointF middle = QRectF(rect()).center();
    constexpr qreal arm = 3.5;
    painter.drawLine(middle + QPointF(-arm, -arm), middle + QPointF(arm, arm));
    painter.drawLine(middle + QPointF(-arm, arm), middle + QPointF(arm, -arm));
}

void CloseButton::enterEvent(QEnterEvent* event) {
    update();
    QAbstractButton::enterEvent(event);
}

void CloseButton::leaveEvent(QEvent* event) {
    update();
    QAbstractButton::leaveEvent(event);
}
