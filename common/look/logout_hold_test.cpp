#include "common/look/logout_hold.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <map>
#include <optional>

#include "common/testing/own_session_bus.h"
#include "common/testing/window_tests.h"

namespace {

class SessionManager : public QDBusVirtualObject {
public:
    std::map<uint, QVariantList> holds;
    uint asked = 0;

    QString introspect(const QString& /*path*/) const override { return {}; }
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        if (call.member() == "Inhibit") {
            holds[++asked] = call.arguments();
            return bus.send(call.createReply(asked));
        }
        if (call.member() == "Uninhibit") holds.erase(call.arguments().at(0).toUInt());
        return bus.send(call.createReply());
    }
};

}  // namespace

TEST(LogoutHold, LastsAsLongAsTheWork) {
    const OwnSessionBus session;
    QApplication::setDesktopFileName("kavoro");
    SessionManager manager;
    QDBusConnection bus = QDBusConnection::connectToBus(session.address, "session manager");
    ASSERT_TRUE(bus.registerVirtualObject("/org/gnome/SessionManager", &manager));
    ASSERT_TRUE(bus.registerService("org.gnome.SessionManager"));

    std::optional<LogoutHold> hold(std::in_place, "packing");
    ASSERT_TRUE(WaitFor([&] { return !manager.holds.empty(); }));
    EXPECT_EQ(manager.holds[1], (QVariantList{"kavoro", 0U, "packing", 1U}));
    hold.reset();
    EXPECT_TRUE(WaitFor([&] { return manager.holds.empty(); }));

    hold.emplace("short");  // and is over before the answer is there
    hold.reset();
    EXPECT_TRUE(WaitFor([&] { return manager.asked == 2 && manager.holds.empty(); }));
}
