/*
 * Keeps slow disks from blocking the window or the program's end. Work runs in a pool of its own,
 * and its answers are queued to the window's thread by TellWindow. When the application is
 * destroyed, end() first shuts off new answers, then gives running work a moment to finish.
 */
#include "app/core/look_up.h"

#include <QCoreApplication>
#include <QTimer>
#include <QVBoxLayout>
#include <mutex>
#include <utility>

#include "common/look/controls.h"
#include "common/look/work_dialog.h"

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
    // The post routine is added on first use, so a program that looks nothing up has nothing to
    // wait for.
    static QThreadPool* const threads = [] {
        auto* pool = new QThreadPool;
        pool->setMaxThreadCount(most);
        qAddPostRoutine(end);
        return pool;
    }();
    return *threads;
}

void TellWindow(std::function<void()> answer) {
    // Held while posting too: otherwise the application could go between the check and the use of
    // qApp.
    const std::lock_guard hold(telling);
    if (!isEnding) QMetaObject::invokeMethod(qApp, std::move(answer), Qt::QueuedConnection);
}

bool WaitForDisk(const std::function<bool()>& hasAnswered) {
    constexpr int glance = 100, longest = 15'000;  // milliseconds; disks that sleep take some ten seconds
    const Shown<QDialog> dialog;
    auto* column = new QVBoxLayout(dialog.operator->());
    column->setContentsMargins(20, 20, 20, 16);
    column->setSpacing(14);
    column->addWidget(new QLabel("ディスクの応答を待っています..."));
    auto* stop = Numbered(new QPushButton("中止(&A)"), WorkControl::Stop);
    column->addWidget(stop, 0, Qt::AlignRight);
    KeepFromTyping(stop);
    QObject::connect(stop, &QPushButton::clicked, dialog.operator->(), &QDialog::reject);
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, dialog.operator->(), [&, waited = 0]() mutable {
        waited += glance;
        // Asked before the limit, so an answer at the last tick, the 150th, still counts.
        if (hasAnswered())
            dialog->accept();
        else if (waited >= longest)
            dialog->reject();
    });
    timer.start(glance);
    return dialog.ask(QDialog::Rejected) == QDialog::Accepted;
}
