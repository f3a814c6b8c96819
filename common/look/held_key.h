#pragma once

#include <QKeyEvent>

// Tells a new press from those of a key that is still held down. X11 tells of such a key as released and pressed at the
// same time, and Qt misses that when the second event is late.
class HeldKey {
public:
    // To be asked at each press and each release.
    bool isRepeated(const QKeyEvent& key) {
        if (key.type() == QEvent::KeyRelease) m_released = key.timestamp();
        const bool isAtOnce = key.type() == QEvent::KeyPress && key.timestamp() != 0 && key.timestamp() == m_released;
        return key.isAutoRepeat() || isAtOnce;
    }

private:
    quint64 m_released = 0;
};
