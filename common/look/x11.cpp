#include "common/look/x11.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <cstdlib>
#include <cstring>

namespace {

std::string propertyOf(xcb_window_t window, xcb_atom_t property, xcb_atom_t type) {
    constexpr uint32_t mostUnits = 1 << 16;  // of four bytes
    const auto asked = xcb_get_property(X11Connection(), false, window, property, type, 0, mostUnits);
    xcb_get_property_reply_t* reply = xcb_get_property_reply(X11Connection(), asked, nullptr);
    if (!reply) return {};
    std::string bytes(static_cast<const char*>(xcb_get_property_value(reply)), xcb_get_property_value_length(reply));
    std::free(reply);
    return bytes;
}

}  // namespace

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

std::vector<uint32_t> X11Windows() {
    const xcb_window_t desktop = xcb_setup_roots_iterator(xcb_get_setup(X11Connection())).data->root;
    const std::string bytes = propertyOf(desktop, X11Atom("_NET_CLIENT_LIST"), XCB_ATOM_WINDOW);
    std::vector<uint32_t> windows(bytes.size() / sizeof(uint32_t));
    std::memcpy(windows.data(), bytes.data(), windows.size() * sizeof(uint32_t));
    return windows;
}

std::string X11ClassOf(uint32_t window) {
    return propertyOf(window, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING);
}
