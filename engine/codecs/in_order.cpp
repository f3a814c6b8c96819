/*
 * Makes numbered items on several threads and hands them to the caller's thread strictly in order.
 * Workers draw the next number under a lock and make the item outside it; the caller waits for the
 * item whose turn it is, takes it and so frees a place. At most `ahead` items, which must be at
 * least 1, are begun and not yet taken. An exception from a worker stops the line and is thrown
 * again in the caller's thread once the workers have ended.
 */
#include "engine/codecs/in_order.h"

#include <condition_variable>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace {

class Line {
public:
    Line(size_t count, size_t ahead, const std::function<void(size_t, unsigned)>& make)
        : m_count(count), m_ahead(ahead), m_make(make), m_made(ahead) {}

    void work(unsigned worker) {
        std::unique_lock hold(m_lock);
        while (true) {
            // Items begun and not yet taken never share a place in m_made: with m_ahead 4, items 3
            // to 6 use places 3, 0, 1 and 2, and item 7 waits until 3 is taken.
            m_mayMake.wait(hold, [this] { return m_stop || m_next >= m_count || m_next < m_taken + m_ahead; });
            if (m_stop || m_next >= m_count) return;
            const size_t item = m_next++;
            hold.unlock();
            std::exception_ptr problem;
            try {
                m_make(item, worker);
            } catch (...) {
                problem = std::current_exception();
            }
            hold.lock();
            if (problem) {
                trouble = problem;
                m_stop = true;
                m_mayMake.notify_all();
            }
            m_made[item % m_ahead] = true;
            if (m_stop || item == m_taken) m_mayTake.notify_one();
        }
    }

    void takeAll(const std::function<bool(size_t)>& take) {
        std::unique_lock hold(m_lock);
        while (m_taken < m_count) {
            m_mayTake.wait(hold, [this] { return m_stop || m_made[m_taken % m_ahead]; });
            if (m_stop) return;
            hold.unlock();
            const bool goOn = take(m_taken);
            hold.lock();
            if (!goOn) return;
            // Freed only after take() has returned, so no worker begins the item for this place
            // while the old one is in use.
            m_made[m_taken % m_ahead] = false;
            ++m_taken;
            m_mayMake.notify_one();
        }
    }

    void end() {
        const std::lock_guard hold(m_lock);
        m_stop = true;
        m_mayMake.notify_all();
    }

    std::exception_ptr trouble;

private:
    const size_t m_count, m_ahead;
    const std::function<void(size_t, unsigned)>& m_make;
    std::vector<char> m_made;
    size_t m_next = 0, m_taken = 0;
    bool m_stop = false;
    std::mutex m_lock;
    std::condition_variable m_mayMake, m_mayTake;
};

}  // namespace

void RunInOrder(size_t count, unsigned workers, size_t ahead, const std::function<void(size_t, unsigned)>& make,
                const std::function<bool(size_t)>& take) {
    Line line(count, ahead, make);
    std::vector<std::jthread> threads;
    for (unsigned worker = 0; worker < workers && worker < count; ++worker) {
        try {
            threads.emplace_back([&line, worker] { line.work(worker); });
        } catch (const std::system_error&) {
            break;  // fewer threads do the same work
        }
    }
    if (threads.empty()) {
        for (size_t item = 0; item < count; ++item) {
            make(item, 0);
            if (!take(item)) return;
        }
        return;
    }
    try {
        line.takeAll(take);
    } catch (...) {
        // Leaving destroys `threads`, which joins the workers; without this they could wait for
        // ever.
        line.end();
        throw;
    }
    line.end();
    // Joins the workers, so that `trouble` can be read without the lock.
    threads.clear();
    if (line.trouble) std::rethrow_exception(line.trouble);
}
