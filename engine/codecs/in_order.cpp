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
        : count(count), ahead(ahead), make(make), made(ahead) {}

    void work(unsigned worker) {
        std::unique_lock hold(lock);
        while (true) {
            mayMake.wait(hold, [this] { return stop || next >= count || next < taken + ahead; });
            if (stop || next >= count) return;
            const size_t item = next++;
            hold.unlock();
            std::exception_ptr problem;
            try {
                make(item, worker);
            } catch (...) {
                problem = std::current_exception();
            }
            hold.lock();
            if (problem) {
                trouble = problem;
                stop = true;
                mayMake.notify_all();
            }
            made[item % ahead] = true;
            if (stop || item == taken) mayTake.notify_one();
        }
    }

    void takeAll(const std::function<bool(size_t)>& take) {
        std::unique_lock hold(lock);
        while (taken < count) {
            mayTake.wait(hold, [this] { return stop || made[taken % ahead]; });
            if (stop) return;
            hold.unlock();
            const bool goOn = take(taken);
            hold.lock();
            if (!goOn) return;
            made[taken % ahead] = false;
            ++taken;
            mayMake.notify_one();
        }
    }

    void end() {
        const std::lock_guard hold(lock);
        stop = true;
        mayMake.notify_all();
    }

    std::exception_ptr trouble;

private:
    const size_t count, ahead;
    const std::function<void(size_t, unsigned)>& make;
    std::vector<char> made;
    size_t next = 0, taken = 0;
    bool stop = false;
    std::mutex lock;
    std::condition_variable mayMake, mayTake;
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
        line.end();
        throw;
    }
    line.end();
    threads.clear();
    if (line.trouble) std::rethrow_exception(line.trouble);
}
