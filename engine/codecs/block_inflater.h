#pragma once

// Inflates Deflate data block by block, from any bit on. Bits come from the lowest of each byte on, Huffman codes with
// their first bit first. A block is
//
//   1 bit   set in the last one
//   2 bits  0: stored. From the next whole byte on the length in 2 bytes, its complement, and the bytes.
//           1: packed with codes that never change.
//           2: packed with codes of its own, whose lengths come first. They are packed with a small code themselves:
//              5 bits  number of codes for bytes and lengths, less 257
//              5 bits  number of codes for distances, less 1
//              4 bits  number of lengths of the small code, less 4; then 3 bits for each, in an order of their own
//
// The codes stand for bytes up to 255, for the block's end (256), or for the length of a copy (257 to 285), which may
// have more bits behind it. Then follows how far back the copy begins, again as a code and more bits.

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "engine/codecs/bit_buffer.h"
#include "engine/codecs/large_memory.h"

// Symbols are bytes, or 16 bits wide where what stands before the data is not known yet: then they may also name a
// place in that.

// The packed bits. Behind the bytes must be InflatePadding more that can be read.
constexpr size_t InflatePadding = 32;

class InflateBits : public BitBuffer {
public:
    InflateBits(std::string_view bytes, size_t bit)
        : m_begin(bytes.data()), m_at(m_begin + bit / 8), m_end(m_begin + bytes.size()) {
        refill();
        skip(bit % 8);
    }
    // At least 56 bits are there afterwards; zeros behind the end.
    void refill() { load(m_at); }
    // For data that stands in whole bytes: what is left, and a way past some of it.
    std::string_view bytes() const {
        const char* const next = m_begin + (position() + 7) / 8;
        return next < m_end ? std::string_view(next, static_cast<size_t>(m_end - next)) : std::string_view();
    }
    void skipBytes(size_t number) {
        m_at = m_begin + (position() + 7) / 8 + number;
        buffer = count = 0;
    }
    size_t position() const { return static_cast<size_t>(m_at - m_begin) * 8 - count; }
    bool isOver() const { return m_at > m_end && position() > static_cast<size_t>(m_end - m_begin) * 8; }

private:
    const char *m_begin, *m_at, *m_end;
};

// Room that grows; what lies behind the size is not set.
template <typename Symbol>
class InflateRoom {
public:
    Symbol* reserve(size_t more) {
        if (size + more > capacity) {
            capacity = std::max(size + more, 2 * capacity);
            if (capacity > LargePage / 8) capacity = std::max(capacity, 8 * LargePage);  // so it is seldom copied
            auto larger = MakeLargeMemory<Symbol>(capacity);
            if (size) memcpy(larger.get(), symbols.get(), size * sizeof(Symbol));
            symbols = std::move(larger);
        }
        return symbols.get();
    }

    LargeMemory<Symbol> symbols;
    size_t size = 0, capacity = 0;
};

class BlockInflater {
public:
    enum End {
        Next,  // another block follows
        Last,  // this was the last one
        Cut,   // the data ends within the block
        TooLong,
        Bad
    };
    // Inflates one block to the end of `room`, which holds what stands before it. After Cut, TooLong and Bad the room
    // is as it was, and the bits stand anywhere.
    template <typename Symbol>
    End block(InflateBits& bits, InflateRoom<Symbol>& room, size_t longest);

    // How long the codes of a block are: those of literals and lengths first, then those of distances.
    struct Lengths {
        std::array<uint8_t, 320> bits;
        size_t literals, distances;
    };
    bool readLengths(InflateBits& bits, Lengths& lengths);
    static Lengths fixedLengths();

    // Whether a block that is not the last one, with codes of its own, can begin here. Few other places look so.
    bool canBegin(InflateBits bits);

private:
    // The lowest byte has the length of the code, the next the number of bits behind it, and the upper half what the
    // code stands for; the flags among them are in the source file. The first bits of a longer code lead to a second
    // table, whose place is what they stand for.
    using Entry = uint32_t;
    static constexpr unsigned literalBits = 11, distanceBits = 8, longestCode = 15;
    template <size_t Size, unsigned Bits>
    struct Codes {
        std::array<Entry, Size> entries;
        template <typename Meaning>
        bool build(const uint8_t* lengths, size_t number, bool mayLack, Meaning meaning);
    };

    bool readCodes(InflateBits& bits);
    bool build(const Lengths& lengths);
    template <typename Symbol>
    End stored(InflateBits& bits, InflateRoom<Symbol>& room, size_t longest);
    template <typename Symbol>
    End coded(InflateBits& bits, InflateRoom<Symbol>& room, size_t longest);

    // At least two codes share a second table, so there are at most half as many of these as codes.
    Codes<2048 + 144 * 16, literalBits> m_literals;
    Codes<256 + 16 * 128, distanceBits> m_distances;
    Codes<128, 7> m_lengthCodes;
    bool m_hasFixedCodes = false;  // making them anew costs far more than a short block
};
