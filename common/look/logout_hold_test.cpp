/*
 * A hold shows up in the session manager's list while its object lives and leaves it when
 * destroyed, even when that happens before the manager has answered.
 */
#include "common/look/logout_hold.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <optional>

#include "common/testing/own_session_bus.h"
#include "common/testing/session_manager.h"
#include "common/testing/window_tests.h"

TEST(LogoutHold, LastsAsLongAsTheWork) {
    const OwnSessionBus session;
    QApplication::setDesktopFileName("kavoro");
    SessionManager manager(session);

    std::optional<LogoutHold> hold(std::in_place, "packing");
    ASSERT_TRUE(WaitFor([&] { return !manager.holds.empty(); }));
    EXPECT_EQ(manager.holds[1], (QVariantList{"kavoro", 0U, "packing", 1U}));
    hold.reset();
    EXPECT_TRUE(WaitFor([&] { return manager.holds.empty(); }));

    hold.emplace("short");  // and is over before the answer is there
    hold.reset();
    // An empty list alone proves nothing here, as it is empty before the request arrives; the
    // count shows that it came.
    EXPECT_TRUE(WaitFor([&] { return manager.asked == 2 && manager.holds.empty(); }));
}
