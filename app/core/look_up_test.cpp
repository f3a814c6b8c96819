#include "app/core/look_up.h"

#include <gtest/gtest.h>

#include <future>

#include "common/testing/window_tests.h"

TEST(LookUp, ADeadDiskHoldsUpNeitherOthersNorTheEndOfTheProgram) {
    std::promise<void> answers;
    QObject asker;
    bool isAnswered = false, isOtherAnswered = false;
    const auto wait = [answer = answers.get_future().share()] {
        answer.wait();
        return true;
    };
    LookUp(&asker, wait, [&](bool) { isAnswered = true; });
    LookUp(
        &asker, [] { return true; }, [&](bool) { isOtherAnswered = true; });
    EXPECT_TRUE(WaitFor([&] { return isOtherAnswered; }));
    EXPECT_TRUE(QThreadPool::globalInstance()->waitForDone(100)) << "for which the program's end waits";
    EXPECT_FALSE(isAnswered);
    answers.set_value();
    EXPECT_TRUE(WaitFor([&] { return isAnswered; }));
}
