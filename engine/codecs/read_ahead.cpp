/*
 * A ring of pieces between one reading thread and one caller. readPiece() fills the slot at
 * m_filled and next() hands out the one at m_used; both counters only grow, and their difference
 * tells how many slots are taken. One condition variable wakes either side.
 */
#include "engine/codecs/read_ahead.h"

#include <system_error>
#include <utility>

ReadAhead::ReadAhead(ByteSource& source)
    : m_source(source), m_buffers(std::make_unique_for_overwrite<char[]>(pieces * PieceSize)) {
    try {
        m_thread = std::thread([this] { run(); });
    } catch (const std::system_error&) {  // no more threads can be made: next() reads
    }
}

ReadAhead::~ReadAhead() {
    {
        const std::lock_guard hold(m_lock);
        m_stopped = true;
    }
    m_changed.notify_all();
    // A read that has begun is finished first, so the source must outlive this object.
    if (m_thread.joinable()) m_thread.join();
}

std::string_view ReadAhead::next() {
    std::unique_lock hold(m_lock);
    // The piece given last is released only now; until then it counts as taken and cannot be
    // overwritten.
    if (m_holds) {
        ++m_used;
        m_holds = false;
        m_changed.notify_all();
    }
    if (!m_thread.joinable() && !m_ended) {
        // readPiece() takes the lock itself.
        hold.unlock();
        readPiece();
        hold.lock();
    }
    m_changed.wait(hold, [this] { return m_ended || m_used < m_filled; });
    if (m_used == m_filled) {
        // Thrown once, after all pieces read before it; later calls return nothing.
        if (m_trouble) std::rethrow_exception(std::exchange(m_trouble, nullptr));
        return {};
    }
    m_holds = true;
    // With m_used at 7 this is slot 1, at byte 524,288.
    return {m_buffers.get() + m_used % pieces * PieceSize, m_lengths[m_used % pieces]};
}

void ReadAhead::run() {
    do {
        std::unique_lock hold(m_lock);
        m_changed.wait(hold, [this] { return m_stopped || m_filled - m_used < pieces; });
        if (m_stopped) return;
    } while (readPiece());
}

bool ReadAhead::readPiece() {
    bool more = true, damaged = false;
    std::exception_ptr thrown;
    char* piece = m_buffers.get() + m_filled % pieces * PieceSize;
    size_t length = 0;
    try {
        while (more && length < PieceSize) {
            const ptrdiff_t got = m_source.read(piece + length, PieceSize - length);
            more = got > 0;
            damaged = got < 0;
            if (more) length += static_cast<size_t>(got);
        }
    } catch (...) {
        // An exception that left the thread's function would end the program.
        thrown = std::current_exception();
        more = false;
    }
    const std::lock_guard hold(m_lock);
    // Bytes read before a failure still count as a piece.
    if (length) m_lengths[m_filled++ % pieces] = length;
    m_ended = !more;
    m_bad = damaged;
    m_trouble = thrown;
    m_changed.notify_all();
    return more;
}
