#include "app/frame/notification_icon.h"

#include <QApplication>
#include <QTimer>

#include "common/look/message_box.h"

NotificationIcon::NotificationIcon(CommandTable& commands, QObject* parent)
    : QSystemTrayIcon(QApplication::windowIcon(), parent), m_commands(commands) {
    commands.fillMenu(m_menu, CommandMenu::Notification);
    m_menu.setDefaultAction(commands.action(Cmd::CheckForUpdate));
    setContextMenu(&m_menu);
    // A click on the icon while its message shows is reported as a click on both. The timer makes one run of them.
    auto* soon = new QTimer(this);
    soon->setSingleShot(true);
    connect(soon, &QTimer::timeout, this, &NotificationIcon::runUpdate);
    connect(this, &QSystemTrayIcon::messageClicked, soon, qOverload<>(&QTimer::start));
    connect(this, &QSystemTrayIcon::activated, soon, [soon](ActivationReason reason) {
        if (reason == Trigger) soon->start();  // which a double click begins with
    });
}

void NotificationIcon::tell(const QString& text) {
    setToolTip(Tr(Str::UpdateIconTip));
    show();
    showMessage(Tr(Str::UpdateBalloonTitle), text);
}

void NotificationIcon::runUpdate() {
    // A second click would start another check inside this one.
    const QSignalBlocker once(this);
    if (QApplication::activeModalWidget()) {
        AppMessageBox(Str::CloseDialogFirst, Box::Warning);
        return;
    }
    m_commands.update();
    QAction* update = m_commands.action(Cmd::CheckForUpdate);
    if (update->isEnabled())
        update->trigger();
    else
        AppMessageBox(Str::ArchiverBusy, Box::Warning);
}
