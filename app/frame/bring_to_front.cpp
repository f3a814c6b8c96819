#include "app/frame/bring_to_front.h"
#include "common/look/wayland.h"
#include "common/look/x11.h"

#include <QApplication>
#include <QWidget>

namespace {

// The dialog that the window waits for, else the window itself: a token serves only once.
QWidget& KeyTaker(QWidget& window) {
    QWidget* const modal = QApplication::activeModalWidget();
    for (const QWidget* owner = modal; owner; owner = owner->parentWidget()) {
        if (owner == &window) return *modal;
    }
    return window;
}

}  // namespace

void BringToFront(QWidget& window, const QByteArray& token) {
    window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
    window.show();
    window.raise();
    if (X11Activate(static_cast<uint32_t>(window.winId()))) return;
    // Qt takes the token from nowhere else.
    constexpr char variable[] = "XDG_ACTIVATION_TOKEN";
    const bool usesToken = !token.isEmpty() && IsWayland();
    if (usesToken) qputenv(variable, token);
    KeyTaker(window).activateWindow();
    if (usesToken) qunsetenv(variable);
}
