/*
 * Tells a right-button drag from a right click by watching the events of one widget. A press arms
 * the filter if the right button alone is down and the callback agrees; while armed, context menu
 * events and moves with the button held are swallowed. Moving far enough disarms it and reports
 * the drag, whereas a release that comes first posts the menu event that was held back.
 */
#include "app/views/right_drag.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QMouseEvent>
#include <QWidget>
#include <utility>

RightDrag::RightDrag(QWidget& widget, std::function<bool(const QPoint&)> mayBegin)
    : QObject(&widget), m_mayBegin(std::move(mayBegin)) {
    widget.installEventFilter(this);
}

bool RightDrag::eventFilter(QObject* watched, QEvent* event) {
    const auto mouse = [event]() -> const QMouseEvent& { return *static_cast<QMouseEvent*>(event); };
    switch (event->type()) {
        case QEvent::MouseButtonPress:
            m_pressed = mouse().pos();
            m_isArmed = mouse().buttons() == Qt::RightButton && m_mayBegin(m_pressed);
            return false;
        case QEvent::ContextMenu:
            return m_isArmed;
        case QEvent::MouseMove:
            m_isArmed = m_isArmed && mouse().buttons() & Qt::RightButton;
            if (!m_isArmed) return false;
            if ((mouse().pos() - m_pressed).manhattanLength() >= QApplication::startDragDistance()) {
                m_isArmed = false;
                emit started(m_pressed);
            }
            return true;
        case QEvent::MouseButtonRelease:
            // Disarmed before the posted event arrives, or the ContextMenu case above would
            // swallow that one too.
            if (std::exchange(m_isArmed, false)) {
                QApplication::postEvent(watched, new QContextMenuEvent(QContextMenuEvent::Mouse, m_pressed,
                                                                       mouse().globalPosition().toPoint()));
            }
            return false;
        default:
            return false;
    }
}
