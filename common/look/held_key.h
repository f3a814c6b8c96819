#pragma once

#include <QKeyEvent>
#include <utility>

// Tells a new press from those of a key that is still held down. X11 tells of such a key as released and pressed at the
// same time, and Qt misses that when the second event is late.
class HeldKey {
public:
    // To be asked at each press and each release.
    bool isRepeated(const QKeyEvent& key) {
        const std::pair now(key.key(), key.timestamp());
        if (key.type() == QEvent::KeyRelease) m_released = now;
        return key.isAutoRepeat() || (key.type() == QEvent::KeyPress && now.second != 0 && now == m_released);
    }

private:
    std::pair<int, quint64> m_released;  // which key, and when
};
