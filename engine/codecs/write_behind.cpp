#include "engine/codecs/write_behind.h"

WriteBehind::WriteBehind(Write write)
    : write(std::move(write)), buffers(pieces * PieceSize), thread([this] { run(); }) {}

WriteBehind::~WriteBehind() {
    {
        const std::lock_guard hold(lock);
        ended = true;
    }
    changed.notify_all();
    if (thread.joinable()) thread.join();
}

char* WriteBehind::room() {
    std::unique_lock hold(lock);
    changed.wait(hold, [this] { return refused || filled - done < pieces; });
    return refused ? nullptr : buffers.data() + filled % pieces * PieceSize;
}

void WriteBehind::put(size_t length) {
    {
        const std::lock_guard hold(lock);
        lengths[filled++ % pieces] = length;
    }
    changed.notify_all();
}

bool WriteBehind::finish() {
    {
        const std::lock_guard hold(lock);
        ended = true;
    }
    changed.notify_all();
    thread.join();
    if (trouble) std::rethrow_exception(trouble);
    return !refused;
}

void WriteBehind::run() {
    std::unique_lock hold(lock);
    while (true) {
        changed.wait(hold, [this] { return ended || done < filled; });
        if (done == filled) return;
        const std::string_view piece(buffers.data() + done % pieces * PieceSize, lengths[done % pieces]);
        hold.unlock();
        bool wanted = false;
        try {
            wanted = write(piece);
        } catch (...) {
            trouble = std::current_exception();
        }
        hold.lock();
        ++done;
        refused = !wanted;
        changed.notify_all();
        if (refused) return;
    }
}
