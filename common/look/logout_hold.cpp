/*
 * Asks GNOME's session manager over D-Bus to hold back the logout, and gives the hold back when
 * the object goes. Neither waits for an answer, so the window thread is not blocked.
 */
#include "common/look/logout_hold.h"

#include <QDBusConnection>
#include <QDBusError>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QGuiApplication>

#include "common/look/session_bus.h"

namespace {

QDBusMessage callOf(const QString& method, const QVariantList& arguments) {
    const QString manager = "org.gnome.SessionManager";
    QDBusMessage call = QDBusMessage::createMethodCall(manager, "/org/gnome/SessionManager", manager, method);
    // On other desktops nobody owns this name, and the call shall not start a service for it.
    call.setAutoStartService(false);
    call.setArguments(arguments);
    return call;
}

QDBusPendingCall hold(const QString& work) {
    constexpr uint noWindow = 0, logout = 1;
    // A call that has already failed: the destructor then finds no valid number and sends nothing.
    if (!HasSessionBus()) return QDBusPendingCall::fromError(QDBusError(QDBusError::Disconnected, {}));
    return QDBusConnection::sessionBus().asyncCall(
        callOf("Inhibit", {QGuiApplication::desktopFileName(), noWindow, work, logout}));
}

}  // namespace

LogoutHold::LogoutHold(const QString& work) : m_answer(hold(work)) {}

// The answer has the number to give back, and may still be on its way. If the program ends first, the hold ends with
// it.
LogoutHold::~LogoutHold() {
    // Keeps the pending call beyond the life of this object and deletes itself afterwards. It also
    // reports an answer that came long ago, once the event loop runs.
    auto* const watcher = new QDBusPendingCallWatcher(m_answer);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher] {
        const QDBusPendingReply<uint> number = *watcher;
        if (number.isValid()) QDBusConnection::sessionBus().send(callOf("Uninhibit", {number.value()}));
        watcher->deleteLater();
    });
}
