#include "common/look/worker.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QThread>
#include <exception>
#include <thread>

#include "common/look/at_work.h"

namespace {
bool onWindowThread() {
    const QCoreApplication* application = QCoreApplication::instance();
    return application && QThread::currentThread() == application->thread();
}
}  // namespace

void RunOnWorkerThread(const std::function<void()>& work, std::atomic<bool>* stop) {
    if (!onWindowThread()) return work();

    const AtWork waiting(AtWork::Handler);
    QEventLoop loop;
    std::atomic<bool> done = false;
    std::exception_ptr thrown;
    std::thread worker([&] {
        try {
            work();
        } catch (...) {
            thrown = std::current_exception();
        }
        done = true;
        QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
    });
    loop.exec();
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
