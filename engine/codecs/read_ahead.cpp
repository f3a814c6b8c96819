#include "engine/codecs/read_ahead.h"

#include <utility>

ReadAhead::ReadAhead(ByteSource& source)
    : source(source), buffers(std::make_unique_for_overwrite<char[]>(pieces * PieceSize)), thread([this] { run(); }) {}

ReadAhead::~ReadAhead() {
    {
        const std::lock_guard hold(lock);
        stopped = true;
    }
    changed.notify_all();
    thread.join();
}

std::string_view ReadAhead::next() {
    std::unique_lock hold(lock);
    if (holds) {
        ++used;
        holds = false;
        changed.notify_all();
    }
    changed.wait(hold, [this] { return ended || used < filled; });
    if (used == filled) {
        if (trouble) std::rethrow_exception(std::exchange(trouble, nullptr));
        return {};
    }
    holds = true;
    return {buffers.get() + used % pieces * PieceSize, lengths[used % pieces]};
}

void ReadAhead::run() {
    bool more = true, damaged = false;
    std::exception_ptr thrown;
    while (more) {
        {
            std::unique_lock hold(lock);
            changed.wait(hold, [this] { return stopped || filled - used < pieces; });
            if (stopped) return;
        }
        char* piece = buffers.get() + filled % pieces * PieceSize;
        size_t length = 0;
        try {
            while (more && length < PieceSize) {
                const ptrdiff_t got = source.read(piece + length, PieceSize - length);
                more = got > 0;
                damaged = got < 0;
                if (more) length += static_cast<size_t>(got);
            }
        } catch (...) {
            thrown = std::current_exception();
            more = false;
        }
        const std::lock_guard hold(lock);
        if (length) lengths[filled++ % pieces] = length;
        ended = !more;
        bad = damaged;
        trouble = thrown;
        changed.notify_all();
    }
}
