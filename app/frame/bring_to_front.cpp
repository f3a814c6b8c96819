#include "app/frame/bring_to_front.h"
#include "common/look/wayland.h"

#include <QWidget>

void BringToFront(QWidget& window, const QByteArray& token) {
    window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
    window.show();
    window.raise();
    // Qt takes the token from nowhere else.
    constexpr char variable[] = "XDG_ACTIVATION_TOKEN";
    const bool usesToken = !token.isEmpty() && IsWayland();
    if (usesToken) qputenv(variable, token);
    window.activateWindow();
    if (usesToken) qunsetenv(variable);
}
