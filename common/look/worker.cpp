#include "common/look/worker.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QThread>
#include <exception>
#include <system_error>
#include <thread>

#include "common/look/at_work.h"
#include "common/look/quiet_wait.h"

namespace {
bool onWindowThread() {
    const QCoreApplication* application = QCoreApplication::instance();
    return application && QThread::currentThread() == application->thread();
}

std::chrono::steady_clock::time_point quietUntil;  // only of the window's thread
}  // namespace

QuietWait::QuietWait(std::chrono::milliseconds longest) {
    quietUntil = std::chrono::steady_clock::now() + longest;
}

QuietWait::~QuietWait() {
    quietUntil = {};
}

void RunOnWorkerThread(const std::function<void()>& work, std::atomic<bool>* stop) {
    if (!onWindowThread()) return work();

    const AtWork waiting(AtWork::Handler);
    QEventLoop loop;
    std::atomic<bool> done = false;
    std::exception_ptr thrown;
    std::thread worker;
    try {
        worker = std::thread([&] {
            try {
                work();
            } catch (...) {
                thrown = std::current_exception();
            }
            done = true;
            QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
        });
    } catch (const std::system_error&) {
        return work();  // the user may have no more threads: the window stands still, but does what it was told to
    }
    constexpr std::chrono::milliseconds pause(1);
    while (!done && std::chrono::steady_clock::now() < quietUntil) std::this_thread::sleep_for(pause);
    if (!done || quietUntil == std::chrono::steady_clock::time_point()) loop.exec();
    // The loop also ends when the program is told to end. The handler that waits here still needs its work to be over,
    // and the work may be asking the window something: go on without exec(), which no longer starts.
    if (!done && stop) *stop = true;
    while (!done) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    worker.join();
    if (thrown) std::rethrow_exception(thrown);
}

void RunInWindow(const std::function<void()>& work) {
    QCoreApplication* application = QCoreApplication::instance();
    if (!application || onWindowThread()) return work();
    std::exception_ptr thrown;
    QMetaObject::invokeMethod(
        application,
        [&] {
            try {
                work();
            } catch (...) {
                thrown = std::current_exception();
            }
        },
        Qt::BlockingQueuedConnection);
    if (thrown) std::rethrow_exception(thrown);
}
