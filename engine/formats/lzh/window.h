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

    LzhWindow() : buffer(History + Piece + LongestMatch + 16) {}

    void start(uint64_t wanted) {
        memset(buffer.data(), ' ', History);
        at = from = History;
        size = wanted;
        given = 0;
        crc = 0;
    }
    // What stands before the first byte, for methods that do not begin with blanks.
    void setHistory(std::string_view bytes) {
        memcpy(buffer.data() + History - bytes.size(), bytes.data(), bytes.size());
    }

    uint64_t produced() const { return given + (at - from); }
    // Where the current piece is to end.
    size_t limit() const {
        const uint64_t left = size - given;
        return left < Piece ? from + static_cast<size_t>(left) : from + Piece;
    }
    bool isComplete() const { return given >= size; }

    template <typename Sink>
    bool flush(const Sink& sink) {
        const std::string_view piece(buffer.data() + from, at - from);
        crc = Crc16(crc, piece);
        given += piece.size();
        const bool goOn = piece.empty() || sink(piece);
        if (!isComplete()) memmove(buffer.data(), buffer.data() + at - History, History);
        at = from;
        return goOn;
    }

    void literal(unsigned byte) { buffer[at++] = static_cast<char>(byte); }
    void match(size_t distance, size_t length) {  // distance 1: the last byte
        char* to = buffer.data() + at;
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
    std::vector<char> buffer;
    size_t from = History;
    uint64_t size = 0, given = 0;
};
