#include "common/look/at_work.h"

#include <QApplication>

#include "common/look/wayland.h"

bool AtWork::isHandler() {
    return s_count[Handler] > 0 || QApplication::activeModalWidget() || QApplication::activePopupWidget();
}

bool AtWork::isAnybody() {
    // It may become a drag. Under Wayland Qt learns of the release that ends one only when the mouse comes back.
    const bool isMouseHeld = !IsWayland() && QGuiApplication::mouseButtons() != Qt::NoButton;
    return isHandler() || s_count[User] > 0 || isMouseHeld;
}
