/*
 * Passes pieces from their maker to a writing thread through a ring of buffers. The maker calls
 * room(), fills it and calls put(), again and again, then finish(). Two counters that only grow,
 * m_filled and m_done, tell which buffers are in use; without a thread put() writes at once.
 */
#include "engine/codecs/write_behind.h"

#include <system_error>

WriteBehind::WriteBehind(Write write) : m_write(std::move(write)), m_buffers(pieces * PieceSize) {
    try {
        m_thread = std::thread([this] { run(); });
    } catch (const std::system_error&) {  // no more threads can be made: put() writes
    }
}

WriteBehind::~WriteBehind() {
    {
        const std::lock_guard hold(m_lock);
        m_ended = true;
    }
    m_changed.notify_all();
    if (m_thread.joinable()) m_thread.join();
}

char* WriteBehind::room() {
    std::unique_lock hold(m_lock);
    m_changed.wait(hold, [this] { return m_refused || m_filled - m_done < pieces; });
    // With 5 pieces filled and 3 done, buffers 0 and 1 still wait to be written and the next piece
    // goes into 5 % 3 = 2.
    return m_refused ? nullptr : m_buffers.data() + m_filled % pieces * PieceSize;
}

void WriteBehind::put(size_t length) {
    {
        const std::lock_guard hold(m_lock);
        m_lengths[m_filled++ % pieces] = length;
    }
    m_changed.notify_all();
    if (!m_thread.joinable()) writePiece();
}

bool WriteBehind::finish() {
    {
        const std::lock_guard hold(m_lock);
        m_ended = true;
    }
    m_changed.notify_all();
    if (m_thread.joinable()) m_thread.join();
    if (m_trouble) std::rethrow_exception(m_trouble);
    return !m_refused;
}

void WriteBehind::run() {
    do {
        std::unique_lock hold(m_lock);
        // The lock ends with the loop's body, before the condition calls writePiece(), which takes
        // it again itself.
        m_changed.wait(hold, [this] { return m_ended || m_done < m_filled; });
        if (m_done == m_filled) return;
    } while (writePiece());
}

bool WriteBehind::writePiece() {
    bool wanted = false;
    try {
        wanted = m_write({m_buffers.data() + m_done % pieces * PieceSize, m_lengths[m_done % pieces]});
    } catch (...) {
        // `wanted` is still false here, so an exception also counts as a refusal: room() gives
        // null and run() ends.
        m_trouble = std::current_exception();
    }
    const std::lock_guard hold(m_lock);
    ++m_done;
    m_refused = !wanted;
    m_changed.notify_all();
    return wanted;
}
