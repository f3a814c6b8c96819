#pragma once

#include <gtest/gtest.h>

#include <QProcess>

// A session bus of the test's own, which the program uses from then on.
class OwnSessionBus {
public:
    OwnSessionBus() {
        m_daemon.start("dbus-daemon", {"--session", "--nofork", "--print-address"});
        EXPECT_TRUE(m_daemon.waitForReadyRead()) << "dbus-daemon does not start";
        address = m_daemon.readLine().trimmed();
        qputenv("DBUS_SESSION_BUS_ADDRESS", address);
    }
    ~OwnSessionBus() {
        m_daemon.kill();
        m_daemon.waitForFinished();
    }

    QByteArray address;

private:
    QProcess m_daemon;
};
