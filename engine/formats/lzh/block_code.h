#pragma once

// The packed data of "-lh4-" to "-lh7-" is a row of blocks. Bits come from the highest of each byte on. A block is
//
//   16 bits  number of symbols
//    5 bits  number of lengths of the small code, in which the next ones are packed. A length has 3 bits; 7 goes on
//            with a one for each further step, and a zero. Behind the third length 2 bits tell how many zeros follow.
//    9 bits  number of lengths of the code for symbols. In the small code 0 stands for a zero, 1 and 2 for rows of
//            zeros, anything else for a length plus 2.
//    4 bits  (5 from "-lh6-" on) number of lengths of the code for positions, which are written like the first ones
//            the symbols: a byte, or from 256 on the length of a copy plus 253. Its position follows as a code that
//            tells the number of its bits; the first of these is always set and left out.
//
// Where a number of lengths is 0 there is only one symbol, which follows in as many bits.

#include <array>
#include <cstdint>

#include "engine/formats/lzh/bits.h"
#include "engine/formats/lzh/code_table.h"

// Numbers of the block format that decoder and encoder share.
constexpr unsigned LzhCharacters = 510, LzhLengthCodes = 19;
constexpr unsigned LzhPositionCountBits(unsigned dictionaryBits) {
    return dictionaryBits >= 15 ? 5 : 4;
}

// "-lh4-" to "-lh7-": every block brings its own Huffman codes.
class LzhBlockCode {
public:
    void start(LzhBits& source, unsigned dictionaryBits) {
        m_bits = &source;
        m_positionBits = LzhPositionCountBits(dictionaryBits);
        m_left = 0;
    }
    int item() {  // -1: no block can be like this
        if (m_left == 0 && !readBlock()) return -1;
        --m_left;
        m_bits->fill();
        return static_cast<int>(m_characters.read(*m_bits));
    }
    size_t position() {  // item() has left enough bits
        const unsigned code = m_positions.read(*m_bits);
        if (code < 2) return code;
        if (code > 16) return SIZE_MAX - 1;  // farther back than any dictionary
        const size_t rest = m_bits->peek(code - 1);
        m_bits->drop(code - 1);
        return (size_t{1} << (code - 1)) + rest;
    }
    size_t matchLength(int item) const { return static_cast<size_t>(item) - 253; }

private:
    bool readBlock();
    template <typename Table>
    bool readLengths(Table& table, unsigned countBits, unsigned special);
    bool readCharacters();

    LzhBits* m_bits = nullptr;
    unsigned m_positionBits = 4, m_left = 0;
    LzhCodeTable<12, LzhCharacters> m_characters;
    LzhCodeTable<8, 32> m_positions, m_lengths;
};

// "-lh3-", the format before that.
class LzhOldBlockCode {
public:
    explicit LzhOldBlockCode(LzhBits& bits) : m_bits(bits) {}
    int item();
    size_t position();
    size_t matchLength(int item) const { return static_cast<size_t>(item) - 253; }

private:
    bool readBlock();
    template <typename Table>
    bool readCode(Table& table, unsigned count, bool flagged);

    LzhBits& m_bits;
    unsigned m_left = 0;
    LzhCodeTable<12, 286> m_characters;
    LzhCodeTable<8, 128> m_positions;
};

// The codes of positions that some old methods never change: 64 or 128 lengths, growing at fixed places.
template <size_t Count>
std::array<uint8_t, Count> LzhFixedLengths(uint8_t length, std::initializer_list<size_t> growsAt) {
    std::array<uint8_t, Count> lengths{};
    auto grows = growsAt.begin();
    for (size_t code = 0; code < Count; ++code) {
        for (; grows != growsAt.end() && *grows == code; ++grows) ++length;
        lengths[code] = length;
    }
    return lengths;
}
