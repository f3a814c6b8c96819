#include "app/core/look_up.h"

#include <QCoreApplication>
#include <mutex>
#include <utility>

namespace {

std::mutex telling;
bool isEnding = false;

// A thread that is at work while the program takes itself apart would crash. One on a dead mount sleeps, and does not.
void end() {
    constexpr int longest = 1000;  // milliseconds
    {
        const std::lock_guard hold(telling);
        isEnding = true;
    }
    LookUpThreads().waitForDone(longest);
}

}  // namespace

QThreadPool& LookUpThreads() {
    constexpr int most = 16;
    static QThreadPool* const threads = [] {
        auto* pool = new QThreadPool;
        pool->setMaxThreadCount(most);
        qAddPostRoutine(end);
        return pool;
    }();
    return *threads;
}

void TellWindow(std::function<void()> answer) {
    const std::lock_guard hold(telling);
    if (!isEnding) QMetaObject::invokeMethod(qApp, std::move(answer), Qt::QueuedConnection);
}
