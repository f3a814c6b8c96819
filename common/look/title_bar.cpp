#include "common/look/title_bar.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <QWindow>
#include <cstdlib>
#include <string_view>

namespace {

xcb_atom_t atomOf(xcb_connection_t* connection, std::string_view name) {
    const auto asked = xcb_intern_atom(connection, false, static_cast<uint16_t>(name.size()), name.data());
    xcb_intern_atom_reply_t* reply = xcb_intern_atom_reply(connection, asked, nullptr);
    const xcb_atom_t atom = reply ? reply->atom : xcb_atom_t{XCB_NONE};
    std::free(reply);
    return atom;
}

}  // namespace

void SetDarkTitleBar(const QWindow& window, bool dark) {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    xcb_connection_t* const connection = x11 ? x11->connection() : nullptr;
    if (!connection || !window.handle()) return;
    static const xcb_atom_t variant = atomOf(connection, "_GTK_THEME_VARIANT"),
                            text = atomOf(connection, "UTF8_STRING");
    const auto id = static_cast<xcb_window_t>(window.winId());
    constexpr std::string_view wish = "dark";
    if (dark)
        xcb_change_property(connection, XCB_PROP_MODE_REPLACE, id, variant, text, 8, wish.size(), wish.data());
    else
        xcb_delete_property(connection, id, variant);
}
