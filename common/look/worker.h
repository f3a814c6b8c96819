#pragma once

#include <atomic>
#include <functional>
#include <type_traits>

// Runs the work on a worker thread and returns its result when it is done, while the event loop of the window lives on.
// It is the only nested loop beside those of dialogs and names that are being typed. What the work throws is thrown
// again here; called on a worker it simply does the work. When the program is told to end meanwhile, `stop` is set and
// the work still waited for.
void RunOnWorkerThread(const std::function<void()>& work, std::atomic<bool>* stop = nullptr);

template <typename Work>
auto RunOnWorker(Work work, std::atomic<bool>* stop = nullptr) {
    using Result = std::invoke_result_t<Work>;
    if constexpr (std::is_void_v<Result>) {
        RunOnWorkerThread(work, stop);
    } else {
        Result result{};
        RunOnWorkerThread([&] { result = work(); }, stop);
        return result;
    }
}

// For the work's questions: does it on the window's thread and waits for it there. Without an application, or on the
// window's thread already, it is simply done.
void RunInWindow(const std::function<void()>& work);
