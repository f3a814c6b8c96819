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
    bool failed() const { return bad; }

private:
    void run();

    static constexpr size_t pieces = 6;
    ByteSource& source;
    std::unique_ptr<char[]> buffers;
    size_t lengths[pieces] = {};
    size_t filled = 0, used = 0;  // pieces since the beginning
    bool ended = false, stopped = false, bad = false, holds = false;
    std::exception_ptr trouble;
    std::mutex lock;
    std::condition_variable changed;
    std::thread thread;  // last: it uses all of the above
};
