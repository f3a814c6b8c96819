/*
 * Finds a session bus by its address variable or its socket, and tries to connect only when one of
 * them is there.
 */
#include "common/look/session_bus.h"

#include <QDBusConnection>
#include <filesystem>

bool IsSessionBusNamed() {
    std::error_code ignored;
    const std::string runtime = qgetenv("XDG_RUNTIME_DIR").toStdString();
    return !qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS") ||
           std::filesystem::exists(runtime + "/bus", ignored);
}

bool HasSessionBus() {
    return IsSessionBusNamed() && QDBusConnection::sessionBus().isConnected();
}
