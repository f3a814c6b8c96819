/*
 * Plays the events of a drag to the filter and keeps a clock that takes only later times.
 */
#include "app/operations/foreign_times.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <ctime>

// Seen with pcmanfm: nothing could be copied after a drag.
TEST(ForeignTimes, AClockThatWasPutForwardIsSetRight) {
    constexpr uint32_t request = 30, keyPress = 2, right = 5000;
    const auto now = static_cast<uint32_t>(std::time(nullptr));
    uint32_t clock = right;  // as Qt keeps it
    auto* times = new ForeignTimes;
    const auto meet = [&](uint32_t type, uint32_t time) {
        uint32_t event[8] = {type, time};
        EXPECT_FALSE(times->nativeEventFilter("xcb_generic_event_t", event, nullptr));
        if (static_cast<int32_t>(event[1] - clock) > 0) clock = event[1];
    };
    meet(request, now);
    meet(keyPress, right + 1);
    EXPECT_EQ(clock, now) << "the drag still needs it";
    times->dragEnded();
    // This press is rewritten to now + 0x7FFFFFFF, which still counts as later. From there 5003 is
    // less than half a round ahead, so the next press sets the clock.
    meet(keyPress, right + 2);
    meet(keyPress, right + 3);
    EXPECT_EQ(clock, right + 3);
    QCoreApplication::sendPostedEvents(times, QEvent::DeferredDelete);
}
