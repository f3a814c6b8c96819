#pragma once

#include <QPointer>
#include <QThreadPool>
#include <functional>

// The threads of LookUp. They are never destroyed, because one that hangs on a dead mount may outlive the program.
QThreadPool& LookUpThreads();
// For these threads: runs the answer on the window's, but not while the program ends.
void TellWindow(std::function<void()> answer);

// Questions to a disk that may sleep or to a network that may not answer: `work` runs on another thread, `answer` gets
// what it gave on the window's, unless `asker` is gone by then. Nothing waits, but for the end of the program, a second
// at most.
template <typename Work, typename Answer>
void LookUp(QObject* asker, Work work, Answer answer) {
    LookUpThreads().start([asker = QPointer(asker), work, answer] {
        TellWindow([asker, found = work(), answer] {
            if (asker) answer(found);
        });
    });
}
