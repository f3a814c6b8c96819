/*
 * Tests the lookups with promises that play the disk: work hangs until the test sets the promise.
 * LookUp, LookUpAtOnce and WaitForDisk are each tried with answers that come late or not at all.
 * The last test reaches beyond its own body and judges how the process ends.
 */
#include "app/core/look_up.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QCoreApplication>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <thread>

#include "common/testing/window_tests.h"

// For all tests of this program but those about dead disks, which lower it.
static const std::chrono::milliseconds usualForTests = longestLookUp = std::chrono::minutes(1);

TEST(LookUp, ADeadDiskHoldsUpNeitherOthersNorTheEndOfTheProgram) {
    std::promise<void> answers;
    QObject asker;
    bool isAnswered = false, isOtherAnswered = false;
    // A shared future, because LookUp copies the work and a plain future can't be copied.
    const auto wait = [answer = answers.get_future().share()] {
        answer.wait();
        return true;
    };
    LookUp(&asker, wait, [&](bool) { isAnswered = true; });
    LookUp(
        &asker, [] { return true; }, [&](bool) { isOtherAnswered = true; });
    EXPECT_TRUE(WaitFor([&] { return isOtherAnswered; }));
    // The application waits for Qt's global pool when it ends, so hanging work must not be in
    // there.
    EXPECT_TRUE(QThreadPool::globalInstance()->waitForDone(100)) << "for which the program's end waits";
    EXPECT_FALSE(isAnswered);
    answers.set_value();
    EXPECT_TRUE(WaitFor([&] { return isAnswered; }));
}

TEST(LookUp, WhoNeedsTheAnswerAtOnceGoesOnWithoutThatOfADeadDisk) {
    EXPECT_EQ(LookUpAtOnce([] { return 7; }), 7);
    // No waiting time at all, so work that hangs is given up at once.
    longestLookUp = {};
    std::promise<void> answers;
    EXPECT_EQ(LookUpAtOnce([answer = answers.get_future().share()] { return answer.wait(), 7; }), std::nullopt);
    // Lets the work finish, which still holds a thread of the pool.
    answers.set_value();
    longestLookUp = usualForTests;
}

TEST(LookUp, WhoCanWaitGetsTheAnswerOfASleepingDiskUnlessTheUserGivesUp) {
    longestLookUp = {};
    for (const bool answers : {true, false}) {
        std::promise<void> disk;
        // WaitForDisk blocks in its dialog, so the disk's answer or the user's refusal has to come
        // from inside it.
        WhenDialogOpens([&](QWidget* waiting) {
            if (answers)
                disk.set_value();
            else
                waiting->close();
        });
        const auto look = [answer = disk.get_future().share()] { return answer.wait(), 7; };
        EXPECT_EQ(LookUpAtOnce(look, WaitForDisk), answers ? std::optional(7) : std::nullopt);
        if (!answers) disk.set_value();
    }
    longestLookUp = usualForTests;
}

// What the work uses would else be taken apart under it. Only the end of this test's own process can tell.
TEST(LookUp, TheProgramEndsAfterWorkThatIsUnderWay) {
    // Static, because the work and both exit routines use them after the test has returned.
    static std::promise<void> ending;
    static std::atomic<bool> foundAllWhole = false;
    QObject asker;
    const auto work = [] {
        ending.get_future().wait();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));  // as a disk takes
        foundAllWhole = QCoreApplication::instance() != nullptr;
        return true;
    };
    LookUp(&asker, work, [](bool) {});
    // Must come after LookUp, whose first use registers the pool's own routine. Qt runs the last
    // one added first, so the work is released before the pool waits for it.
    qAddPostRoutine([] { ending.set_value(); });
    std::atexit([] {
        if (foundAllWhole) return;
        std::fputs("the program ended under its own work\n", stderr);
        // exit() must not be called again from an exit handler.
        _exit(1);
    });
}
