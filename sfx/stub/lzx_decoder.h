#pragma once

// LZX data come in frames of 32,768 unpacked bytes, each of which begins at a whole word. Words have 16 bits, the lower
// byte first, and are read from their highest bit on. The first frame begins with a bit that is set when the addresses
// of x86 calls were translated; 32 bits follow it then. A block may go over several frames:
//
//    3 bits  1: with codes; 2: the same, and the last three bits of a distance have a code, too; 3: as it is
//   24 bits  number of unpacked bytes
//            2: eight lengths of that code in 3 bits each
//            1, 2: lengths of the codes for bytes, for copies and for long copies, as differences to those of the block
//            before. They are packed with a small code each time, whose 20 lengths come first, in 4 bits each.
//            3: from the next word on the last three distances in 4 bytes each, and the bytes, filled up to a whole
//            word
//
// A symbol is a byte, or from 256 on eight times the slot of a distance and a length less 2; 7 is a long one, whose
// rest has its own code. Slots 0 to 2 are the last three distances. The others have further bits.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Unpacks one LZX folder of a cabinet, frame by frame.
class LzxDecoder {
public:
    static constexpr unsigned LeastWindowBits = 15, MostWindowBits = 21;
    static constexpr size_t FrameSize = 32768;

    explicit LzxDecoder(unsigned windowBits);
    // Valid until the next call; nothing for damaged data. Only the last frame may be shorter than FrameSize.
    std::optional<std::string_view> frame(std::string_view packed, size_t length);

private:
    static constexpr size_t literals = 256, mostSlots = 50, mainCodes = literals + 8 * mostSlots, lengthCodes = 249;
    enum BlockType { Verbatim = 1, Aligned = 2, Uncompressed = 3 };

    // Words of 16 bits, the highest bit first. Zeros follow the end.
    struct Bits {
        std::string_view bytes;
        size_t at = 0;
        uint64_t buffer = 0;
        unsigned count = 0;

        void refill();  // at least 48 bits are there afterwards
        unsigned take(unsigned number);
        void toWord();  // gives back what was read ahead, and drops the rest of the current word
    };

    class Code {
    public:
        static constexpr unsigned NoSymbol = 0xFFF;
        bool build(const uint8_t* lengths, size_t number);
        unsigned read(Bits& from) const;  // the caller has refilled

    private:
        static constexpr unsigned longest = 16, tableBits = 11;
        std::array<uint16_t, 1 << tableBits> m_table;  // symbol and length of the short codes; 0 for the others
        std::array<uint16_t, longest + 1> m_counts;
        std::array<uint16_t, mainCodes> m_sorted;
    };

    bool readBlockHeader();
    bool readLengths(uint8_t* lengths, size_t number);
    bool decodeItems(size_t end);
    bool copyUncompressed(size_t end);
    uint32_t distanceOf(unsigned slot, Bits& from);
    std::string_view undoCallTranslation(std::string_view frame);

    std::vector<char8_t> m_window;
    size_t m_place = 0;
    uint64_t m_produced = 0;  // before this frame
    std::string m_input, m_translated;
    Bits m_bits;

    const size_t m_usedMainCodes;
    std::array<uint32_t, mostSlots> m_slotBases{};
    std::array<uint32_t, 3> m_recent = {1, 1, 1};
    std::array<uint8_t, mainCodes> m_mainLengths{};
    std::array<uint8_t, lengthCodes> m_lengthLengths{};
    Code m_mainCode, m_lengthCode, m_alignedCode;
    unsigned m_blockType = 0;
    uint32_t m_blockLeft = 0;
    bool m_paddingFollows = false;
    int32_t m_translationSize = 0;
};
