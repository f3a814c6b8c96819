#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <string_view>
#include <vector>

#include "common/archives/crc16.h"

// What was unpacked last, for matches to refer to, and the way out.
class LzhWindow {
public:
    static constexpr size_t History = 64 * 1024, Piece = 256 * 1024, LongestMatch = 1024;

    LzhWindow() : m_buffer(History + Piece + LongestMatch + 16) {}

    void start(uint64_t wanted) {
        memset(m_buffer.data(), ' ', History);
        at = m_from = History;
        m_size = wanted;
        m_given = 0;
        crc = 0;
    }
    // What stands before the first byte, for methods that do not begin with blanks.
    void setHistory(std::string_view bytes) {
        memcpy(m_buffer.data() + History - bytes.size(), bytes.data(), bytes.size());
    }

    uint64_t produced() const { return m_given + (at - m_from); }
    // Where the current piece is to end.
    size_t limit() const {
        const uint64_t left = m_size - m_given;
        return left < Piece ? m_from + static_cast<size_t>(left) : m_from + Piece;
    }
    bool isComplete() const { return m_given >= m_size; }

    template <typename Sink>
    bool flush(const Sink& sink) {
        const std::string_view piece(m_buffer.data() + m_from, at - m_from);
        crc = Crc16(crc, piece);
        m_given += piece.size();
        const bool goOn = piece.empty() || sink(piece);
        if (!isComplete()) memmove(m_buffer.data(), m_buffer.data() + at - History, History);
        at = m_from;
        return goOn;
    }

    void literal(unsigned byte) { m_buffer[at++] = static_cast<char>(byte); }
    void match(size_t distance, size_t length) {  // distance 1: the last byte
        char* to = m_buffer.data() + at;
        const char* source = to - distance;
        at += length;
        if (distance >= 8) {  // may write up to 7 bytes too many, which the next ones cover
            for (char* const end = to + length; to < end; to += 8, source += 8) memcpy(to, source, 8);
        } else {
            while (length--) *to++ = *source++;
        }
    }

    size_t at = History;
    uint16_t crc = 0;

private:
    std::vector<char> m_buffer;
    size_t m_from = History;
    uint64_t m_size = 0, m_given = 0;
};
