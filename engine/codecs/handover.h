#pragma once

#include <condition_variable>
#include <mutex>
#include <string_view>

// Bytes on their way from one thread to another, without a buffer between. It joins code that insists on writing its
// output to code that insists on reading its input.
class Handover {
public:
    // Returns when all of it was taken. False: closed before that.
    bool put(std::string_view bytes) {
        std::unique_lock hold(lock);
        waiting = bytes;
        changed.notify_all();
        changed.wait(hold, [this] { return closed || waiting.empty(); });
        const bool taken = waiting.empty();
        waiting = {};
        return taken;
    }
    // Waits for some bytes. 0: closed.
    size_t take(char* buffer, size_t room) {
        std::unique_lock hold(lock);
        changed.wait(hold, [this] { return closed || !waiting.empty(); });
        const size_t length = closed ? 0 : waiting.copy(buffer, room);
        waiting.remove_prefix(length);
        if (waiting.empty()) changed.notify_all();
        return length;
    }
    void close() {  // by either side
        const std::lock_guard hold(lock);
        closed = true;
        changed.notify_all();
    }

private:
    std::mutex lock;
    std::condition_variable changed;
    std::string_view waiting;
    bool closed = false;
};
