#pragma once

#include <condition_variable>
#include <cstddef>
#include <functional>
#include <map>
#include <mutex>
#include <utility>

// Brings the results of RunParallel into their order: threads put them as they come, and one after another, never two
// at a time, they are taken.
template <typename Result>
class InOrder {
public:
    using Take = std::function<bool(size_t item, Result&&)>;  // false: nothing more is wanted
    // Whoever is `ahead` of the one that is awaited waits for it.
    InOrder(size_t ahead, Take take) : ahead(ahead), take(std::move(take)) {}

    // Every item must come, or stop() be called. False when nothing more is wanted.
    bool put(size_t item, Result result) {
        std::unique_lock hold(lock);
        changed.wait(hold, [&] { return stopped || item < next + ahead; });
        if (stopped) return false;
        waiting.emplace(item, std::move(result));
        while (!isTaking && !stopped && !waiting.empty() && waiting.begin()->first == next) {
            Result first = std::move(waiting.begin()->second);
            waiting.erase(waiting.begin());
            isTaking = true;
            hold.unlock();
            bool goOn = false;
            try {
                goOn = take(next, std::move(first));
            } catch (...) {
                stop();
                throw;
            }
            hold.lock();
            isTaking = false;
            ++next;
            stopped |= !goOn;
            changed.notify_all();
        }
        return !stopped;
    }
    void stop() {
        const std::lock_guard hold(lock);
        stopped = true;
        changed.notify_all();
    }

private:
    const size_t ahead;
    const Take take;
    std::mutex lock;
    std::condition_variable changed;
    std::map<size_t, Result> waiting;
    size_t next = 0;
    bool isTaking = false, stopped = false;
};
