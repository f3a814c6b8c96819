#pragma once

#include <chrono>
#include <functional>
#include <thread>

// For what another process does by and by. The time limit is one that only a failure reaches.
inline bool eventually(const std::function<bool()>& done, std::chrono::seconds limit = std::chrono::minutes(1)) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!done()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return true;
}
