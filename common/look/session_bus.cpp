#include "common/look/session_bus.h"

#include <QDBusConnection>
#include <filesystem>

bool HasSessionBus() {
    std::error_code ignored;
    const std::string runtime = qgetenv("XDG_RUNTIME_DIR").toStdString();
    const bool isNamed = !qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS");
    return (isNamed || std::filesystem::exists(runtime + "/bus", ignored)) &&
           QDBusConnection::sessionBus().isConnected();
}
