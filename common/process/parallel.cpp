#include "common/process/parallel.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <fstream>
#include <latch>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

unsigned WorkerCount(int64_t most) {
    const unsigned processors = std::max(1u, std::thread::hardware_concurrency());
    return most > 0 && most < processors ? static_cast<unsigned>(most) : processors;
}

unsigned IdleProcessors() {
    const unsigned processors = WorkerCount();
    std::ifstream load("/proc/loadavg");
    double average = 0;
    unsigned running = 0;  // threads, this one among them
    if (!(load >> average >> average >> average >> running)) return processors;
    return running > processors ? 1 : processors + 1 - std::max(running, 1u);
}

unsigned ThreadsToBeHad(unsigned wanted) {
    std::latch counted(1);
    std::vector<std::jthread> threads;  // all at once, as they are wanted
    try {
        while (threads.size() < wanted) threads.emplace_back([&counted] { counted.wait(); });
    } catch (const std::system_error&) {
    }
    counted.count_down();
    return static_cast<unsigned>(threads.size());
}

void RunParallel(size_t count, unsigned workers, const std::function<bool(size_t item, unsigned worker)>& work) {
    std::atomic<size_t> next = 0;
    std::atomic<bool> stop = false;
    std::exception_ptr trouble;
    std::mutex lock;
    const auto loop = [&](unsigned worker) {
        try {
            while (!stop) {
                const size_t item = next++;
                if (item >= count) return;
                if (!work(item, worker)) stop = true;
            }
        } catch (...) {
            stop = true;
            const std::lock_guard hold(lock);
            if (!trouble) trouble = std::current_exception();
        }
    };
    std::vector<std::jthread> threads;
    for (unsigned worker = 1; worker < std::min<size_t>(workers, count); ++worker) {
        try {
            threads.emplace_back(loop, worker);
        } catch (const std::system_error&) {
            break;  // fewer threads do the same work
        }
    }
    loop(0);
    threads.clear();
    if (trouble) std::rethrow_exception(trouble);
}

void RunInPortions(size_t count, const std::function<bool(size_t, size_t)>& work) {
    constexpr size_t portion = 256;
    RunParallel((count + portion - 1) / portion, WorkerCount(), [&](size_t number, unsigned) {
        return work(number * portion, std::min(count, (number + 1) * portion));
    });
}
