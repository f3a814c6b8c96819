#include "app/views/zoom_gesture.h"

#include <QKeyEvent>
#include <QWheelEvent>
#include <cstdlib>
#include <utility>

namespace {

constexpr int wheelForStep = 240;  // two notches of an ordinary wheel

// Where plus and minus lie differs between keyboards; both want Shift on some. 0: neither.
int directionOf(const QKeyEvent& key) {
    const bool hasShift = key.modifiers() & Qt::ShiftModifier;
    if (!(key.modifiers() & Qt::ControlModifier)) return 0;
    switch (key.key()) {
        case Qt::Key_Plus:
            return 1;
        case Qt::Key_Equal:
            return hasShift ? -1 : 1;
        case Qt::Key_Minus:
        case Qt::Key_Underscore:
            return -1;
        default:
            return 0;
    }
}

}  // namespace

ZoomGesture::ZoomGesture(QAbstractItemView& view, Zoom zoom) : QObject(&view), m_zoom(std::move(zoom)) {
    view.installEventFilter(this);
    view.viewport()->installEventFilter(this);
}

bool ZoomGesture::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::KeyPress) {
        const int direction = directionOf(*static_cast<QKeyEvent*>(event));
        return direction != 0 && m_zoom(direction);
    }
    if (event->type() != QEvent::Wheel) return false;
    const auto& wheel = *static_cast<QWheelEvent*>(event);
    if (wheel.modifiers() != Qt::ControlModifier) return false;
    m_wheel += wheel.angleDelta().y();
    if (std::abs(m_wheel) >= wheelForStep) m_zoom(std::exchange(m_wheel, 0) > 0 ? 1 : -1);
    return true;
}
