#include "app/security/private_memory.h"

#ifdef NDEBUG

#include <sys/prctl.h>

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>

#include "common/look/look.h"
#include "common/look/session_bus.h"

namespace {

void hide() {
    prctl(PR_SET_DUMPABLE, 0);  // also ends core files
}

}  // namespace

// At the first question of a connection the desktop's portal looks at the caller's folder below /proc, which is closed
// afterwards, and refuses those that it cannot see. File dialogs may come from there, so it is asked something first.
void HideMemory() {
    if (!HasDisplay() || !HasSessionBus()) return hide();
    QDBusMessage question = QDBusMessage::createMethodCall(
        "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings", "Read");
    question << "org.freedesktop.appearance"
             << "color-scheme";
    auto* answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(question), qApp);
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, answer, [answer] {
        hide();
        answer->deleteLater();
    });
}

#else

void HideMemory() {}

#endif
