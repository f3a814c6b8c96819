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
        std::unique_lock hold(m_lock);
        m_waiting = bytes;
        m_changed.notify_all();
        m_changed.wait(hold, [this] { return m_closed || m_waiting.empty(); });
        const bool taken = m_waiting.empty();
        m_waiting = {};
        return taken;
    }
    // Waits for some bytes. 0: closed.
    size_t take(char* buffer, size_t room) {
        std::unique_lock hold(m_lock);
        m_changed.wait(hold, [this] { return m_closed || !m_waiting.empty(); });
        const size_t length = m_closed ? 0 : m_waiting.copy(buffer, room);
        m_waiting.remove_prefix(length);
        if (m_waiting.empty()) m_changed.notify_all();
        return length;
    }
    void close() {  // by either side
        const std::lock_guard hold(m_lock);
        m_closed = true;
        m_changed.notify_all();
    }

private:
    std::mutex m_lock;
    std::condition_variable m_changed;
    std::string_view m_waiting;
    bool m_closed = false;
};
