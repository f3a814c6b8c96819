#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "engine/frontend/run.h"

// Asks the host now and then whether to go on, while a program works that tells nothing.
class CancelWatch {
public:
    explicit CancelWatch(EngineRun& run) : m_watcher([this, &run](const std::stop_token& done) { watch(run, done); }) {}
    std::atomic<bool> cancelled = false;

private:
    void watch(EngineRun& run, const std::stop_token& done) {
        std::unique_lock hold(m_lock);
        while (!m_wake.wait_for(hold, done, std::chrono::milliseconds(100), [&] { return done.stop_requested(); })) {
            run.advance(0);
            if (run.cancelled()) cancelled = true;
        }
    }
    std::mutex m_lock;
    std::condition_variable_any m_wake;
    std::jthread m_watcher;
};
