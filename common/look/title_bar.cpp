/*
 * Sets or removes a property of the X11 window that asks for the dark variant; without a
 * connection or a platform window it does nothing.
 */
#include "common/look/title_bar.h"

#include <xcb/xcb.h>

#include <QWindow>
#include <string_view>

#include "common/look/x11.h"

void SetDarkTitleBar(const QWindow& window, bool dark) {
    xcb_connection_t* const connection = X11Connection();
    if (!connection || !window.handle()) return;
    // Looked up at the first call and kept for later ones.
    static const xcb_atom_t variant = X11Atom("_GTK_THEME_VARIANT"), text = X11Atom("UTF8_STRING");
    const auto id = static_cast<xcb_window_t>(window.winId());
    constexpr std::string_view wish = "dark";
    if (dark)
        xcb_change_property(connection, XCB_PROP_MODE_REPLACE, id, variant, text, 8, wish.size(), wish.data());
    else
        xcb_delete_property(connection, id, variant);
}
