#pragma once

#include <QApplication>
#include <QPointer>
#include <QThreadPool>

// The threads of LookUp. They are never destroyed, because one that hangs on a dead mount may outlive the program.
inline QThreadPool& LookUpThreads() {
    constexpr int most = 16;
    static QThreadPool* const threads = [] {
        auto* pool = new QThreadPool;
        pool->setMaxThreadCount(most);
        return pool;
    }();
    return *threads;
}

// Questions to a disk that may sleep or to a network that may not answer: `work` runs on another thread, `answer` gets
// what it gave on the window's, unless `asker` is gone by then. Nothing waits, neither does the end of the program.
template <typename Work, typename Answer>
void LookUp(QObject* asker, Work work, Answer answer) {
    LookUpThreads().start([asker = QPointer(asker), work, answer] {
        auto found = work();
        const auto tell = [asker, found, answer] {
            if (asker) answer(found);
        };
        if (qApp) QMetaObject::invokeMethod(qApp, tell, Qt::QueuedConnection);
    });
}
