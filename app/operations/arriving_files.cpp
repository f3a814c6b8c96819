#include "app/operations/arriving_files.h"

#include <chrono>
#include <thread>

bool MayBeArriving(FileTime written) {
    constexpr FileTime shortTime = std::chrono::nanoseconds(std::chrono::minutes(2)).count();
    return written > Now() - shortTime;
}

void AwaitNextPart(const std::function<bool()>& isCancelled) {
    constexpr std::chrono::seconds betweenParts(6);
    constexpr std::chrono::milliseconds betweenLooks(100);
    const auto end = std::chrono::steady_clock::now() + betweenParts;
    while (std::chrono::steady_clock::now() < end && !isCancelled()) std::this_thread::sleep_for(betweenLooks);
}
