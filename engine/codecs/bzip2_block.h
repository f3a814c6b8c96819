#pragma once

// A bzip2 stream is "BZh", a digit that tells how many 100,000 bytes a block may have, the blocks, an end mark and a
// sum of their CRCs in 32 bits, filled up to a whole byte. Bits count from the highest of each byte on. A block is
//
//   48 bits  its mark
//   32       CRC of its contents
//    1       set by the earliest versions, which changed some of the bytes
//   24       place of the text among its sorted rotations
//   16       which sixteenths of the 256 byte values occur, then 16 more for each of these
//    3       number of Huffman codes, 2 to 6
//   15       number of groups of 50 symbols
//            the code of each group as its place in a list of recent ones: so many ones and a zero
//            the codes: 5 bits for a length, then for each symbol 10 (longer) or 11 (shorter) until a zero
//            the symbols

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

constexpr uint64_t Bzip2BlockMark = 0x314159265359, Bzip2EndMark = 0x177245385090;
constexpr unsigned Bzip2MarkBits = 48;
constexpr size_t Bzip2LevelSize = 100'000, Bzip2LongestBlock = 9 * Bzip2LevelSize;
constexpr size_t Bzip2LongestPacked = Bzip2LongestBlock * 20 / 8 + (64 << 10);  // the longest codes, and their tables

// A block has several Huffman codes, and chooses one for each group of symbols.
constexpr unsigned Bzip2MostSymbols = 258, Bzip2SymbolsPerChoice = 50, Bzip2FewestCodes = 2, Bzip2MostCodes = 6;

// Up to 56 bits from that bit on, the highest of each byte first; zeros behind the end.
uint64_t Bzip2BitsAt(std::string_view bytes, uint64_t bit, unsigned count);

// Nearly all places are small ones; their bytes are moved within one or two words.
inline uint8_t Bzip2MoveToFront(uint8_t* list, unsigned place) {
    const uint8_t value = list[place];
    if (place >= 16) {
        memmove(list + 1, list, place);
        list[0] = value;
        return value;
    }
    uint64_t low, high;
    memcpy(&low, list, 8);
    const uint64_t moved = ~uint64_t{0} >> (56 - place % 8 * 8);
    if (place < 8) {
        low = (low & ~moved) | ((low << 8 | value) & moved);
    } else {
        memcpy(&high, list + 8, 8);
        high = (high & ~moved) | ((high << 8 | low >> 56) & moved);
        memcpy(list + 8, &high, 8);
        low = low << 8 | value;
    }
    memcpy(list, &low, 8);
    return value;
}

// A block's text, in which four equal bytes are followed by the number of further ones. It may grow fiftyfold, so it is
// given in pieces.
class Bzip2Runs {
public:
    Bzip2Runs() = default;
    explicit Bzip2Runs(std::string text) : m_text(std::move(text)) {}
    size_t read(char* buffer, size_t room);  // less than `room` only at the end
    size_t textSize() const { return m_text.size(); }

private:
    std::string m_text;
    size_t m_at = 0, m_repeats = 0;
    unsigned m_equal = 0;
    char m_last = 0;
};

struct Bzip2Block {
    enum State { Good, Cut, Bad } state = Bad;
    uint64_t end = 0;  // the bit behind it
    uint32_t crc = 0;  // what its header says of its contents
    Bzip2Runs runs;
};

// Keeps its memory from block to block. One for each thread.
class Bzip2BlockDecoder {
public:
    // `bit` is where the block's mark stands.
    Bzip2Block decode(std::string_view bytes, uint64_t bit);

private:
    class Bits;
    class Code;
    bool readSymbols(Bits& bits);
    bool readSorted(Bits& bits, const std::vector<Code>& codes, const std::vector<uint8_t>& choices, unsigned values);
    std::string unsort(uint32_t origin);

    static constexpr size_t lanes = 8, slack = 16;
    std::array<uint8_t, 256> m_recent;  // the bytes, the one that was used last first
    std::array<uint32_t, 256> m_counts;
    size_t m_length = 0;
    std::unique_ptr<uint8_t[]> m_sorted{new uint8_t[Bzip2LongestBlock + slack]};
    std::vector<uint32_t> m_links;
    std::unique_ptr<char[]> m_laneTexts{new char[lanes * Bzip2LongestBlock]};
};
