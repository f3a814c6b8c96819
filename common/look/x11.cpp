#include "common/look/x11.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <cstdlib>

xcb_connection_t* X11Connection() {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->connection() : nullptr;
}

uint32_t X11Atom(std::string_view name) {
    const auto asked = xcb_intern_atom(X11Connection(), false, static_cast<uint16_t>(name.size()), name.data());
    xcb_intern_atom_reply_t* reply = xcb_intern_atom_reply(X11Connection(), asked, nullptr);
    const xcb_atom_t atom = reply ? reply->atom : xcb_atom_t{XCB_NONE};
    std::free(reply);
    return atom;
}
