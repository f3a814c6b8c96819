#pragma once

#include <QPointer>
#include <QThreadPool>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <type_traits>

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

// Shows that a disk is being waited for. False: the user has given up, or it has taken very long.
bool WaitForDisk(const std::function<bool()>& hasAnswered);

// How long LookUpAtOnce waits. Tests have more time: a busy machine is no dead disk.
inline std::chrono::milliseconds longestLookUp(500);

// For who cannot go on without the answer, as when a drag begins. Nothing: the disk did not give it in half a second.
// The work may go on after that, so it owns what it uses. `wait` is for who can wait longer.
template <typename Work>
auto LookUpAtOnce(Work work, decltype(WaitForDisk)* wait = nullptr) -> std::optional<std::invoke_result_t<Work>> {
    const auto task = std::make_shared<std::packaged_task<std::invoke_result_t<Work>()>>(std::move(work));
    std::future answer = task->get_future();
    LookUpThreads().start([task] { (*task)(); });
    const auto hasAnswered = [&] { return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready; };
    answer.wait_for(longestLookUp);
    if (!hasAnswered() && !(wait && wait(hasAnswered))) return std::nullopt;
    return answer.get();
}
