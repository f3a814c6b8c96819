#pragma once

#include <functional>
#include <type_traits>

// Runs the work on a worker thread and returns its result when it is done, while the event loop of the window lives on.
// It is the only nested loop beside those of dialogs. What the work throws is thrown again here; called on a worker it
// simply does the work.
void RunOnWorkerThread(const std::function<void()>& work);

template <typename Work>
auto RunOnWorker(Work work) {
    using Result = std::invoke_result_t<Work>;
    if constexpr (std::is_void_v<Result>) {
        RunOnWorkerThread(work);
    } else {
        Result result{};
        RunOnWorkerThread([&] { result = work(); });
        return result;
    }
}
