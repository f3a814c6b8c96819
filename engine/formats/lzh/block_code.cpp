/*
 * Reads the Huffman codes at the head of each block and, for the older format, the symbols and
 * positions as well. item() calls readBlock() whenever m_left has run down to 0, and gives -1 when
 * that fails. position() belongs right behind an item that is a copy, as both take from the same
 * bits.
 */
#include "engine/formats/lzh/block_code.h"

bool LzhBlockCode::readBlock() {
    m_left = m_bits->take(16);
    if (m_left == 0) return false;
    // The small code must come first, because readCharacters() reads its lengths with it.
    return readLengths(m_lengths, 5, 3) && readCharacters() && readLengths(m_positions, m_positionBits, 0);
}

// `special` is the place behind which a number of zeros may follow; 0: nowhere.
template <typename Table>
bool LzhBlockCode::readLengths(Table& table, unsigned countBits, unsigned special) {
    const unsigned count = m_bits->take(countBits);
    if (count == 0) {
        table.setSingle(m_bits->take(countBits));
        return true;
    }
    std::array<uint8_t, 40> found{};
    for (unsigned i = 0; i < count;) {
        m_bits->fill();
        unsigned length = m_bits->peek(3);
        m_bits->drop(3);
        // 7 and the bits 1 1 0 make 9; at 17 no closing zero is taken.
        if (length == 7) {
            while (length < 17 && m_bits->take(1)) ++length;
        }
        found[i++] = static_cast<uint8_t>(length);
        if (special && i == special) i += m_bits->take(2);
    }
    return table.build(std::span(found).first(32));
}

bool LzhBlockCode::readCharacters() {
    const unsigned count = m_bits->take(9);
    if (count == 0) {
        const unsigned single = m_bits->take(9);
        m_characters.setSingle(single);
        return single < LzhCharacters;
    }
    std::array<uint8_t, LzhCharacters> found{};
    if (count > LzhCharacters) return false;
    for (unsigned i = 0; i < count;) {
        m_bits->fill();
        const unsigned code = m_lengths.read(*m_bits);
        if (code > 2) {
            found[i++] = static_cast<uint8_t>(code - 2);
            continue;
        }
        // Code 1 passes over 3 to 18 places and code 2 over 20 to 531, which are zero already. A
        // row may run past the count, but not past the table.
        i += code == 0 ? 1 : code == 1 ? m_bits->take(4) + 3 : m_bits->take(9) + 20;
        if (i > LzhCharacters) return false;
    }
    return m_characters.build(found);
}

template <typename Table>
bool LzhOldBlockCode::readCode(Table& table, unsigned count, bool flagged) {
    std::array<uint8_t, 286> found{};
    for (unsigned i = 0; i < count; ++i) {
        if (!flagged)
            found[i] = static_cast<uint8_t>(m_bits.take(4));
        else if (m_bits.take(1))
            found[i] = static_cast<uint8_t>(m_bits.take(4) + 1);
        if (i == 2 && found[0] == 1 && found[1] == 1 && found[2] == 1) {  // no code is like this: one symbol
            table.setSingle(m_bits.take(9));
            return true;
        }
    }
    return table.build(std::span(found).first(count));
}

bool LzhOldBlockCode::readBlock() {
    m_left = m_bits.take(16);
    if (m_left == 0 || !readCode(m_characters, 286, true)) return false;
    if (m_bits.take(1)) return readCode(m_positions, 128, false);
    // The two steps at 1 take the length from 2 for code 0 straight to 4 for codes 1 and 2; from
    // code 78 on it is 9.
    return m_positions.build(LzhFixedLengths<128>(2, {0x01, 0x01, 0x03, 0x06, 0x0D, 0x1F, 0x4E}));
}

int LzhOldBlockCode::item() {
    constexpr unsigned longMatch = 285;
    if (m_left == 0 && !readBlock()) return -1;
    --m_left;
    m_bits.fill();
    const unsigned symbol = m_characters.read(m_bits);
    // The 8 bits give 285 to 540, which matchLength() turns into 32 to 287.
    return static_cast<int>(symbol == longMatch ? symbol + m_bits.take(8) : symbol);
}

size_t LzhOldBlockCode::position() {
    m_bits.fill();
    const size_t code = m_positions.read(m_bits);
    // 128 codes of 64 places stay below 8192 by themselves, but the symbol of a single code has 9
    // bits and may be larger.
    return (code << 6 | m_bits.take(6)) & 8191;
}
