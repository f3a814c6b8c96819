#pragma once

#include <QObject>
#include <QPoint>
#include <functional>

// Tells when the user drags with the right button. Qt opens a context menu as soon as that button goes down; where a
// drag may begin, the menu waits until the button is released.
class RightDrag : public QObject {
    Q_OBJECT

public:
    RightDrag(QWidget& widget, std::function<bool(const QPoint& place)> mayBegin);

signals:
    void started(const QPoint& pressed);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    const std::function<bool(const QPoint&)> m_mayBegin;
    QPoint m_pressed;
    bool m_isArmed = false;
};
