#pragma once

#include <QDBusPendingCall>
#include <QString>

// While one is there, GNOME tells whoever wants to log out that the program is at work, and names the work. Under
// Wayland it asks no program before it ends them all, and on X11 it doesn't wait for a program's refusal.
class LogoutHold {
public:
    explicit LogoutHold(const QString& work);
    ~LogoutHold();
    Q_DISABLE_COPY_MOVE(LogoutHold)

private:
    QDBusPendingCall m_answer;
};
