#pragma once

#include <QAbstractNativeEventFilter>
#include <QObject>
#include <array>
#include <cstdint>

class QDrag;

// Under X11, programs made with GTK 4, GNOME's file manager among them, ask for dragged files without a time and from a
// window that is not the drop's target. Qt cannot tell which drag they mean and refuses in words that GTK does not
// understand, so the drop does nothing. Under Wayland, a program that runs as one of X11 gives its files to the others
// through the window manager. That asks with the time at which the drag began, which Qt refuses, too, and GNOME's file
// manager crashes when there are no files. This answers such requests with the files of the drag that owns it.
// Elsewhere it does nothing.
class UntimedRequests : public QObject, public QAbstractNativeEventFilter {
public:
    explicit UntimedRequests(QDrag& drag);

    bool nativeEventFilter(const QByteArray& eventType, void* message, qintptr*) override;

private:
    const QDrag& m_drag;
    // Atoms.
    uint32_t m_selection = 0, m_fileList = 0, m_targets = 0;
    std::array<uint32_t, 2> m_portalFormats = {};
};
