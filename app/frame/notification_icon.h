#pragma once

#include <QSystemTrayIcon>

#include "app/frame/command_table.h"

// The icon in the desktop's notification area that tells of a newer version. A click runs the update, its menu offers
// the rest. Desktops without such an area show nothing.
class NotificationIcon : public QSystemTrayIcon {
    Q_OBJECT

public:
    NotificationIcon(CommandTable& commands, QObject* parent);
    void tell(const QString& text);

private:
    void runUpdate();

    CommandTable& m_commands;
    QMenu m_menu;
};
