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

xcb_window_t desktopOf(xcb_connection_t* connection) {
    return xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
}

// The upper bits of a window's number are those of the connection that made it.
bool isOfSameProgram(xcb_window_t one, xcb_window_t other) {
    const uint32_t numberInConnection = xcb_get_setup(X11Connection())->resource_id_mask;
    return (one & ~numberInConnection) == (other & ~numberInConnection);
}

// By the clock of the X server, which tells it with events alone: those of the program's own connection go to Qt.
xcb_timestamp_t timeNow() {
    xcb_timestamp_t now = XCB_CURRENT_TIME;
    xcb_connection_t* const asking = xcb_connect(nullptr, nullptr);
    if (!xcb_connection_has_error(asking)) {
        const xcb_window_t window = xcb_generate_id(asking);
        const uint32_t wanted = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_create_window(asking, XCB_COPY_FROM_PARENT, window, desktopOf(asking), 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &wanted);
        xcb_change_property(asking, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, 0, nullptr);
        xcb_flush(asking);
        xcb_generic_event_t* const event = xcb_wait_for_event(asking);
        if (event && event->response_type == XCB_PROPERTY_NOTIFY)
            now = reinterpret_cast<const xcb_property_notify_event_t*>(event)->time;
        std::free(event);
    }
    xcb_disconnect(asking);
    return now;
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
    const std::string bytes = propertyOf(desktopOf(X11Connection()), X11Atom("_NET_CLIENT_LIST"), XCB_ATOM_WINDOW);
    std::vector<uint32_t> windows(bytes.size() / sizeof(uint32_t));
    std::memcpy(windows.data(), bytes.data(), windows.size() * sizeof(uint32_t));
    return windows;
}

std::string X11ClassOf(uint32_t window) {
    return propertyOf(window, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING);
}

std::string X11TitleOf(uint32_t window) {
    return propertyOf(window, X11Atom("_NET_WM_NAME"), X11Atom("UTF8_STRING"));
}

bool X11IsOfManager(uint32_t window) {
    const xcb_atom_t check = X11Atom("_NET_SUPPORTING_WM_CHECK");
    const std::string bytes = propertyOf(desktopOf(X11Connection()), check, XCB_ATOM_WINDOW);
    uint32_t itsWindow = 0;
    if (bytes.size() != sizeof itsWindow) return false;
    std::memcpy(&itsWindow, bytes.data(), sizeof itsWindow);
    return isOfSameProgram(window, itsWindow);
}

bool X11HasKeyboard() {
    xcb_get_input_focus_reply_t* reply =
        xcb_get_input_focus_reply(X11Connection(), xcb_get_input_focus(X11Connection()), nullptr);
    const xcb_window_t window = reply ? reply->focus : xcb_window_t{XCB_INPUT_FOCUS_NONE};
    std::free(reply);
    const bool isWindow = window > XCB_INPUT_FOCUS_POINTER_ROOT;  // without a window manager the mouse may decide
    return !isWindow || isOfSameProgram(window, xcb_get_setup(X11Connection())->resource_id_base);
}

bool X11Activate(uint32_t window) {
    if (!X11Connection()) return false;
    const xcb_window_t desktop = desktopOf(X11Connection());
    const xcb_atom_t active = X11Atom("_NET_ACTIVE_WINDOW");
    if (propertyOf(desktop, active, XCB_ATOM_WINDOW).empty()) return false;
    xcb_client_message_event_t message{};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = window;
    message.type = active;
    constexpr uint32_t fromProgram = 1;  // not from a task bar
    message.data.data32[0] = fromProgram;
    message.data.data32[1] = timeNow();
    xcb_send_event(X11Connection(), false, desktop,
                   XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                   reinterpret_cast<const char*>(&message));
    xcb_flush(X11Connection());
    return true;
}
