#include "app/frame/notification_icon.h"

#include <QApplication>

#include "common/look/message_box.h"

NotificationIcon::NotificationIcon(CommandTable& commands, QObject* parent)
    : QSystemTrayIcon(QApplication::windowIcon(), parent), m_commands(commands) {
    for (Cmd command : {Cmd::OpenHomePage, Cmd::CheckForUpdate, Cmd::ShowOptions, Cmd::RemoveNotificationIcon}) {
        m_menu.addAction(commands.action(command));
    }
    m_menu.setDefaultAction(commands.action(Cmd::CheckForUpdate));
    setContextMenu(&m_menu);
    connect(this, &QSystemTrayIcon::messageClicked, this, &NotificationIcon::runUpdate);
    connect(this, &QSystemTrayIcon::activated, this, [this](ActivationReason reason) {
        if (reason == Trigger || reason == DoubleClick) runUpdate();
    });
}

void NotificationIcon::tell(const QString& text) {
    setToolTip(Tr(Str::UpdateIconTip));
    show();
    showMessage(Tr(Str::UpdateBalloonTitle), text);
}

void NotificationIcon::runUpdate() {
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
