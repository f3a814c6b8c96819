#pragma once

#include <gtest/gtest.h>

#include <QProcess>

// A session bus of the test's own, which the program uses from then on. Who plays another program on it leaves that
// one's connection to the end of the test program: Qt takes a connection apart on a thread of its own, and would do so
// while the test's objects go that are known there.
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
