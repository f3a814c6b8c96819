#pragma once

#include <QAbstractItemView>
#include <functional>

// Ctrl with the wheel, or with plus and minus, over a view.
class ZoomGesture : public QObject {
public:
    // Gets 1 for larger and -1 for smaller; false: there is no such step, and the key means something else.
    using Zoom = std::function<bool(int direction)>;
    ZoomGesture(QAbstractItemView& view, Zoom zoom);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    const Zoom m_zoom;
    int m_wheel = 0;  // turned so far, until it is enough for a step
};
