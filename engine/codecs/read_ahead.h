#pragma once

#include <condition_variable>
#include <exception>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "engine/codecs/stream.h"

// Reads a source on a thread of its own, so that decoding goes on while its earlier bytes are used.
class ReadAhead {
public:
    explicit ReadAhead(ByteSource& source);
    ~ReadAhead();

    static constexpr size_t PieceSize = 512 * 1024;
    // The next bytes, valid until the next call. Always a whole piece, fewer only before the end. Nothing at the end:
    // failed() tells whether it was the right one.
    std::string_view next();
    bool failed() const { return m_bad; }

private:
    void run();
    bool readPiece();  // whether more may come

    static constexpr size_t pieces = 6;
    ByteSource& m_source;
    std::unique_ptr<char[]> m_buffers;
    size_t m_lengths[pieces] = {};
    size_t m_filled = 0, m_used = 0;  // pieces since the beginning
    bool m_ended = false, m_stopped = false, m_bad = false, m_holds = false;
    std::exception_ptr m_trouble;
    std::mutex m_lock;
    std::condition_variable m_changed;
    std::thread m_thread;  // last: it uses all of the above
};
