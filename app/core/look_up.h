#pragma once

#include <QApplication>
#include <QPointer>
#include <QThreadPool>

// Questions to a disk that may sleep or to a network that may not answer: `work` runs on another thread, `answer` gets
// what it gave on the window's, unless `asker` is gone by then. Nothing waits.
template <typename Work, typename Answer>
void LookUp(QObject* asker, Work work, Answer answer) {
    QThreadPool::globalInstance()->start([asker = QPointer(asker), work, answer] {
        auto found = work();
        const auto tell = [asker, found, answer] {
            if (asker) answer(found);
        };
        if (qApp) QMetaObject::invokeMethod(qApp, tell, Qt::QueuedConnection);
    });
}
