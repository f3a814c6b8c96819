/*
 * Answers on a test's session bus for GNOME's session manager: each Inhibit gets a new number as
 * its reply and leaves its arguments under it in a map that the test can read, and Uninhibit with
 * that number takes them out again.
 */
#pragma once

#include <gtest/gtest.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <map>

#include "common/testing/own_session_bus.h"

// GNOME's, as far as a program may ask it to hold a logout.
class SessionManager : public QDBusVirtualObject {
public:
    explicit SessionManager(const OwnSessionBus& session) {
        QDBusConnection bus = QDBusConnection::connectToBus(session.address, "session manager");
        EXPECT_TRUE(bus.registerVirtualObject("/org/gnome/SessionManager", this));
        EXPECT_TRUE(bus.registerService("org.gnome.SessionManager"));
    }

    std::map<uint, QVariantList> holds;
    uint asked = 0;

    QString introspect(const QString& /*path*/) const override { return {}; }
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        if (call.member() == "Inhibit") {
            // Counting up first makes 1 the first number, and a number is not used again after its
            // Uninhibit.
            holds[++asked] = call.arguments();
            return bus.send(call.createReply(asked));
        }
        if (call.member() == "Uninhibit") holds.erase(call.arguments().at(0).toUInt());
        return bus.send(call.createReply());
    }
};
