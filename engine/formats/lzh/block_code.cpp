#include "engine/formats/lzh/block_code.h"

bool LzhBlockCode::readBlock() {
    left = bits->take(16);
    if (left == 0) return false;
    return readLengths(lengths, 5, 3) && readCharacters() && readLengths(positions, positionBits, 0);
}

// `special` is the place behind which a number of zeros may follow; 0: nowhere.
template <typename Table>
bool LzhBlockCode::readLengths(Table& table, unsigned countBits, unsigned special) {
    const unsigned count = bits->take(countBits);
    if (count == 0) {
        table.setSingle(bits->take(countBits));
        return true;
    }
    std::array<uint8_t, 40> found{};
    for (unsigned i = 0; i < count;) {
        bits->fill();
        unsigned length = bits->peek(3);
        bits->drop(3);
        if (length == 7) {
            while (length < 17 && bits->take(1)) ++length;
        }
        found[i++] = static_cast<uint8_t>(length);
        if (special && i == special) i += bits->take(2);
    }
    return table.build(std::span(found).first(32));
}

bool LzhBlockCode::readCharacters() {
    const unsigned count = bits->take(9);
    if (count == 0) {
        const unsigned single = bits->take(9);
        characters.setSingle(single);
        return single < LzhCharacters;
    }
    std::array<uint8_t, LzhCharacters> found{};
    if (count > LzhCharacters) return false;
    for (unsigned i = 0; i < count;) {
        bits->fill();
        const unsigned code = lengths.read(*bits);
        if (code > 2) {
            found[i++] = static_cast<uint8_t>(code - 2);
            continue;
        }
        i += code == 0 ? 1 : code == 1 ? bits->take(4) + 3 : bits->take(9) + 20;
        if (i > LzhCharacters) return false;
    }
    return characters.build(found);
}

template <typename Table>
bool LzhOldBlockCode::readCode(Table& table, unsigned count, bool flagged) {
    std::array<uint8_t, 286> found{};
    for (unsigned i = 0; i < count; ++i) {
        if (!flagged)
            found[i] = static_cast<uint8_t>(bits.take(4));
        else if (bits.take(1))
            found[i] = static_cast<uint8_t>(bits.take(4) + 1);
        if (i == 2 && found[0] == 1 && found[1] == 1 && found[2] == 1) {  // no code is like this: one symbol
            table.setSingle(bits.take(9));
            return true;
        }
    }
    return table.build(std::span(found).first(count));
}

bool LzhOldBlockCode::readBlock() {
    left = bits.take(16);
    if (left == 0 || !readCode(characters, 286, true)) return false;
    if (bits.take(1)) return readCode(positions, 128, false);
    return positions.build(LzhFixedLengths<128>(2, {0x01, 0x01, 0x03, 0x06, 0x0D, 0x1F, 0x4E}));
}

int LzhOldBlockCode::item() {
    constexpr unsigned longMatch = 285;
    if (left == 0 && !readBlock()) return -1;
    --left;
    bits.fill();
    const unsigned symbol = characters.read(bits);
    return static_cast<int>(symbol == longMatch ? symbol + bits.take(8) : symbol);
}

size_t LzhOldBlockCode::position() {
    bits.fill();
    const size_t code = positions.read(bits);
    return (code << 6 | bits.take(6)) & 8191;
}
