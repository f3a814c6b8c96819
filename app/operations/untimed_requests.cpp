#include "app/operations/untimed_requests.h"

#include <xcb/xcb.h>

#include <QDrag>
#include <QGuiApplication>
#include <QMimeData>
#include <algorithm>
#include <cstring>

#include "common/look/x11.h"

namespace {

constexpr const char* fileListType = "text/uri-list";
constexpr uint8_t bitsOfByte = 8, bitsOfAtom = 32;

// A property of 0 means that there is nothing in that format.
void notify(const xcb_selection_request_event_t& request, xcb_atom_t property) {
    xcb_selection_notify_event_t notice{};
    notice.response_type = XCB_SELECTION_NOTIFY;
    notice.time = request.time;
    notice.requestor = request.requestor;
    notice.selection = request.selection;
    notice.target = request.target;
    notice.property = property;
    char event[sizeof(xcb_raw_generic_event_t)] = {};  // every event is sent with the same length
    std::memcpy(event, &notice, sizeof notice);
    xcb_send_event(X11Connection(), false, request.requestor, XCB_EVENT_MASK_NO_EVENT, event);
    xcb_flush(X11Connection());
}

}  // namespace

UntimedRequests::UntimedRequests(QDrag& drag) : QObject(&drag), m_drag(drag) {
    if (!X11Connection()) return;
    m_selection = X11Atom("XdndSelection");
    m_fileList = X11Atom(fileListType);
    m_targets = X11Atom("TARGETS");
    m_portalFormats = {X11Atom("application/vnd.portal.filetransfer"), X11Atom("application/vnd.portal.files")};
    qGuiApp->installNativeEventFilter(this);  // the newest drag's is asked first
}

bool UntimedRequests::nativeEventFilter(const QByteArray& eventType, void* message, qintptr*) {
    if (eventType != "xcb_generic_event_t") return false;
    const auto& request = *static_cast<const xcb_selection_request_event_t*>(message);
    if ((request.response_type & ~X11SentByClient) != XCB_SELECTION_REQUEST || request.selection != m_selection ||
        request.property == XCB_NONE)
        return false;
    const bool isForWayland = X11IsOfManager(request.requestor);
    if (request.time != XCB_CURRENT_TIME && !isForWayland) return false;
    // The window manager first asks what there is, and later for nothing else.
    if (isForWayland && request.target == m_targets) {
        xcb_change_property(X11Connection(), XCB_PROP_MODE_REPLACE, request.requestor, request.property, XCB_ATOM_ATOM,
                            bitsOfAtom, 1, &m_fileList);
        notify(request, request.property);
        return true;
    }
    // Where a desktop portal runs, GTK 4 first asks for the portal's formats, and goes on only after a clear no.
    if (std::ranges::count(m_portalFormats, request.target)) return notify(request, XCB_NONE), true;
    if (request.target != m_fileList) return false;
    // A longer list would end the connection; Qt can send it in pieces.
    constexpr qsizetype bytesOfUnit = 4, header = 64;
    const QByteArray files = m_drag.mimeData()->data(fileListType);
    if (files.size() + header > xcb_get_maximum_request_length(X11Connection()) * bytesOfUnit) return false;
    xcb_change_property(X11Connection(), XCB_PROP_MODE_REPLACE, request.requestor, request.property, request.target,
                        bitsOfByte, static_cast<uint32_t>(files.size()), files.constData());
    notify(request, request.property);
    return true;
}
