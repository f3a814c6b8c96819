#include "engine/codecs/task_queue.h"

#include <algorithm>
#include <system_error>

TaskQueue::TaskQueue(unsigned workers) : most(2 * std::max(workers, 1u)) {
    for (unsigned i = 0; i < std::max(workers, 1u); ++i) {
        try {
            threads.emplace_back([this] { run(); });
        } catch (const std::system_error&) {
            if (threads.empty()) throw;
            break;  // fewer threads do the same work
        }
    }
}

TaskQueue::~TaskQueue() {
    end(true);
}

void TaskQueue::end(bool drop) {
    {
        const std::lock_guard hold(lock);
        ended = true;
        if (drop) tasks.clear();
    }
    added.notify_all();
    for (std::thread& thread : threads) thread.join();
    threads.clear();
}

void TaskQueue::add(std::function<void()> task) {
    {
        std::unique_lock hold(lock);
        taken.wait(hold, [this] { return tasks.size() < most; });
        tasks.push_back(std::move(task));
    }
    added.notify_one();
}

void TaskQueue::wait() {
    std::unique_lock hold(lock);
    idle.wait(hold, [this] { return tasks.empty() && underWay == 0; });
}

void TaskQueue::finish() {
    end(false);
    if (trouble) std::rethrow_exception(trouble);
}

void TaskQueue::run() {
    std::unique_lock hold(lock);
    while (true) {
        added.wait(hold, [this] { return ended || !tasks.empty(); });
        if (tasks.empty()) return;
        const std::function<void()> task = std::move(tasks.front());
        tasks.pop_front();
        ++underWay;
        hold.unlock();
        taken.notify_one();
        std::exception_ptr thrown;
        try {
            task();
        } catch (...) {
            thrown = std::current_exception();
        }
        hold.lock();
        if (thrown && !trouble) trouble = thrown;
        if (--underWay == 0 && tasks.empty()) idle.notify_all();
    }
}
