/*
 * Runs tasks on a set of threads that share one lock. add() fills the queue, each thread in run()
 * takes the front task and does it outside the lock, and end() stops and joins the threads. The
 * first exception is kept until finish() throws it.
 */
#include "engine/codecs/task_queue.h"

#include <algorithm>
#include <system_error>

TaskQueue::TaskQueue(unsigned workers) : m_most(2 * std::max(workers, 1u)) {
    for (unsigned i = 0; i < std::max(workers, 1u); ++i) {
        try {
            m_threads.emplace_back([this] { run(); });
        } catch (const std::system_error&) {
            break;  // fewer threads do the same work, or add()
        }
    }
}

TaskQueue::~TaskQueue() {
    end(true);
}

void TaskQueue::end(bool drop) {
    {
        const std::lock_guard hold(m_lock);
        m_ended = true;
        if (drop) m_tasks.clear();
    }
    m_added.notify_all();
    // Joined without the lock, since run() needs it to leave. The emptied list lets the destructor
    // call end() again after finish() and join nothing.
    for (std::thread& thread : m_threads) thread.join();
    m_threads.clear();
}

void TaskQueue::add(std::function<void()> task) {
    if (m_threads.empty()) return perform(task);
    {
        std::unique_lock hold(m_lock);
        m_taken.wait(hold, [this] { return m_tasks.size() < m_most; });
        m_tasks.push_back(std::move(task));
    }
    m_added.notify_one();
}

void TaskQueue::wait() {
    std::unique_lock hold(m_lock);
    // A task that a thread has taken is no longer in the queue, so an empty queue alone does not
    // mean that all is done.
    m_idle.wait(hold, [this] { return m_tasks.empty() && m_underWay == 0; });
}

void TaskQueue::finish() {
    end(false);
    if (m_trouble) std::rethrow_exception(m_trouble);
}

void TaskQueue::perform(const std::function<void()>& task) {
    try {
        task();
    } catch (...) {
        const std::lock_guard hold(m_lock);
        if (!m_trouble) m_trouble = std::current_exception();
    }
}

void TaskQueue::run() {
    std::unique_lock hold(m_lock);
    while (true) {
        m_added.wait(hold, [this] { return m_ended || !m_tasks.empty(); });
        // The queue can be empty here only after end(). Tasks that still wait are done first, so
        // finish() leaves none behind.
        if (m_tasks.empty()) return;
        const std::function<void()> task = std::move(m_tasks.front());
        m_tasks.pop_front();
        ++m_underWay;
        hold.unlock();
        m_taken.notify_one();
        perform(task);
        hold.lock();
        if (--m_underWay == 0 && m_tasks.empty()) m_idle.notify_all();
    }
}
