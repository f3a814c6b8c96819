/*
 * Sends the progress as a signal on the session bus, but only when its whole percentage or its
 * visibility differs from the last call.
 */
#include "common/look/dock_progress.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QGuiApplication>
#include <QVariantMap>
#include <algorithm>
#include <utility>

#include "common/look/session_bus.h"

void ShowDockProgress(std::optional<double> part) {
    constexpr int none = -1, steps = 100;
    static int shown = none;
    // 0.25 and 0.251 both give 25, so the second sends nothing; 1.7 is clamped and gives 100. No
    // value gives -1, which differs from 0 and hides the bar.
    const int wanted = part ? static_cast<int>(std::clamp(*part, 0.0, 1.0) * steps) : none;
    const QString program = QGuiApplication::desktopFileName();
    if (std::exchange(shown, wanted) == wanted || program.isEmpty() || !HasSessionBus()) return;
    QDBusMessage signal =
        QDBusMessage::createSignal("/com/kavoro/Progress", "com.canonical.Unity.LauncherEntry", "Update");
    signal << "application://" + program + ".desktop"
           << QVariantMap{{"progress-visible", wanted != none},
                          {"progress", static_cast<double>(std::max(wanted, 0)) / steps}};
    QDBusConnection::sessionBus().send(signal);
}
