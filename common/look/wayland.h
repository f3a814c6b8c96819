#pragma once

#include <QGuiApplication>

// There a program neither knows nor chooses where its windows stand, and sees the mouse only over them.
inline bool IsWayland() {
    return QGuiApplication::platformName().startsWith("wayland");
}
