#pragma once

#include <condition_variable>
#include <exception>
#include <functional>
#include <mutex>
#include <string_view>
#include <thread>
#include <vector>

// Takes pieces in order and hands them to `write` on a thread of its own, so that making the next one goes on
// meanwhile.
class WriteBehind {
public:
    using Write = std::function<bool(std::string_view)>;  // false: nothing more is wanted
    explicit WriteBehind(Write write);
    ~WriteBehind();

    static constexpr size_t PieceSize = 512 * 1024;
    char* room();             // for the next piece; waits until one is free. Null when nothing more is wanted
    void put(size_t length);  // so much of the room is filled
    bool finish();            // true when everything was taken. What `write` throws is thrown here

private:
    void run();
    bool writePiece();  // the next one; false: nothing more is wanted

    static constexpr size_t pieces = 3;
    Write m_write;
    std::vector<char> m_buffers;
    size_t m_lengths[pieces] = {};
    size_t m_filled = 0, m_done = 0;  // pieces since the beginning
    bool m_ended = false, m_refused = false;
    std::exception_ptr m_trouble;
    std::mutex m_lock;
    std::condition_variable m_changed;
    std::thread m_thread;  // last: it uses all of the above
};
