#pragma once

#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <thread>
#include <type_traits>
#include <utility>
#include <vector>

// Threads that do tasks in the order in which they come. The queue is short, so that whoever makes the tasks waits when
// the threads fall behind. Where not a single thread can be made he does them himself.
class TaskQueue {
public:
    explicit TaskQueue(unsigned workers);
    ~TaskQueue();  // after the tasks that are under way; the others are dropped
    TaskQueue(const TaskQueue&) = delete;
    TaskQueue& operator=(const TaskQueue&) = delete;

    void add(std::function<void()> task);
    // The same for a task whose answer is wanted. What it throws comes through the future, too.
    template <typename Task>
    std::future<std::invoke_result_t<Task>> ask(Task task) {
        const auto work = std::make_shared<std::packaged_task<std::invoke_result_t<Task>()>>(std::move(task));
        add([work] { (*work)(); });
        return work->get_future();
    }
    void wait();    // until all that came so far are done
    void finish();  // the same, and no more can come; the first exception of a task is thrown here

private:
    void run();
    void perform(const std::function<void()>& task);  // keeps what it throws
    void end(bool drop);

    const size_t m_most;
    std::mutex m_lock;
    std::condition_variable m_added, m_taken, m_idle;
    std::deque<std::function<void()>> m_tasks;
    size_t m_underWay = 0;
    bool m_ended = false;
    std::exception_ptr m_trouble;
    std::vector<std::thread> m_threads;  // last: they use all of the above
};
