/*
 * Checks that the window's event loop lives on while work runs on another thread, that results and
 * exceptions come back, and that the caller waits for the end of the work. Several tests would
 * hang rather than fail, because their work waits for something that happens only when the
 * window's thread handles events.
 */
#include "common/look/worker.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QTimer>
#include <chrono>
#include <stdexcept>
#include <thread>

#include "common/look/quiet_wait.h"
#include "common/testing/no_more_threads.h"

using namespace std::chrono_literals;

TEST(RunOnWorker, KeepsTheWindowAliveAndBringsTheResult) {
    const auto window = std::this_thread::get_id();
    std::atomic<int> ticks = 0;
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] { ++ticks; });
    // The work below waits for three ticks, which need a running loop.
    timer.start(1);
    const std::string result = RunOnWorker([&] {
        EXPECT_NE(std::this_thread::get_id(), window);
        while (ticks < 3) std::this_thread::sleep_for(1ms);
        RunInWindow([&] { EXPECT_EQ(std::this_thread::get_id(), window); });
        const auto here = std::this_thread::get_id();
        // On a worker already, it starts no second thread.
        RunOnWorker([&] { EXPECT_EQ(std::this_thread::get_id(), here); });
        return std::string("done");
    });
    EXPECT_EQ(result, "done");
}

TEST(RunOnWorker, TakesInNothingElseDuringAQuietWaitUntilItsTimeIsOver) {
    std::atomic<bool> isAsked = false;
    // Queued before the wait, so the first loop that runs would deliver it.
    QMetaObject::invokeMethod(
        qApp, [&] { isAsked = true; }, Qt::QueuedConnection);
    {
        const QuietWait answering(1h);
        RunOnWorker([] {});
        EXPECT_FALSE(isAsked);
    }
    // This time is over at once, so the loop runs and delivers the call; otherwise the work would
    // never end.
    const QuietWait late(0ms);
    RunOnWorker([&] {
        while (!isAsked) std::this_thread::sleep_for(1ms);
    });
}

TEST(RunOnWorker, ThrowsWhatTheWorkThrows) {
    EXPECT_THROW(RunOnWorker([] { throw std::runtime_error("no"); }), std::runtime_error);
    // Here the exception crosses twice: from the window to the worker and back.
    EXPECT_THROW(RunOnWorker([] { RunInWindow([] { throw std::runtime_error("no"); }); }), std::runtime_error);
}

TEST(RunOnWorker, DoesTheWorkWhereNoMoreThreadsCanBeMade) {
    const NoMoreThreads limit;
    int result = 0;
    // The calling thread does the work itself.
    EXPECT_NO_THROW(result = RunOnWorker([] { return 7; }));
    EXPECT_EQ(result, 7);
}

// A handler that an event starts meanwhile has to end first; then the outer one goes on.
TEST(RunOnWorker, CanBeStartedWhileAnotherOneWaits) {
    std::atomic<bool> outerMayEnd = false;
    int inner = 0;
    QTimer::singleShot(0, [&] {
        // Runs inside the loop of the outer call. The outer work may end during the 20
        // milliseconds, but its caller goes on only after this handler has returned, so `inner` is
        // set by then.
        inner = RunOnWorker([&] {
            outerMayEnd = true;
            std::this_thread::sleep_for(20ms);
            return 7;
        });
    });
    RunOnWorker([&] {
        while (!outerMayEnd) std::this_thread::sleep_for(1ms);
    });
    EXPECT_EQ(inner, 7);
}

TEST(RunOnWorker, WaitsForItsWorkWhenTheProgramIsToldToEnd) {
    bool finished = false;
    std::atomic<bool> stop = false;
    QTimer::singleShot(0, [&] {
        // Fires in the loop of the RunOnWorker() call below, and so ends the program during the
        // wait.
        QTimer::singleShot(0, [] { QCoreApplication::quit(); });
        RunOnWorker(
            [&] {
                while (!stop) std::this_thread::sleep_for(1ms);
                RunInWindow([&] { finished = true; });  // the window still answers
                // Work that goes on after its last question must be waited for too.
                std::this_thread::sleep_for(5ms);
            },
            &stop);
        EXPECT_TRUE(finished);
    });
    QCoreApplication::exec();
    EXPECT_TRUE(finished);
}
