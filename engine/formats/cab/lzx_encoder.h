#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/codecs/match_finder.h"

// Packs data as LZX, whose layout stands in sfx/stub/lzx_decoder.h, with a window of 15 to 21 bits. Pieces of one
// folder may be packed side by side.
class LzxEncoder {
public:
    explicit LzxEncoder(unsigned windowBits);
    // One packed text for each 32 KiB. All pieces but the last one are whole multiples of that.
    std::vector<std::string> pack(std::string_view piece, bool isFirst, bool isLast);

    const unsigned windowBits;

private:
    static constexpr size_t mainCodes = 256 + 8 * 50, longCodes = 249;
    using Recent = std::array<uint32_t, 3>;  // the last distances, 0: not known

    struct Item {  // a byte, or a match
        uint16_t code = 0;
        uint16_t longCode = longCodes;  // none
        uint32_t rest = 0;              // of the distance, in so many bits
        uint8_t restBits = 0;
        uint16_t size = 1;  // of the bytes it stands for
    };
    struct Counts {
        std::array<uint32_t, mainCodes> codes{};
        std::array<uint32_t, longCodes> longs{};
        void add(const Counts& other);
        double bits() const;  // that the items take when their codes fit them
    };
    struct Prices {  // in sixteenths of a bit
        std::array<uint16_t, mainCodes> codes;
        std::array<uint16_t, longCodes> longs;
        void follow(const Counts& counts);
    };
    struct Lengths {
        std::array<uint8_t, mainCodes> codes{};
        std::array<uint8_t, longCodes> longs{};
    };
    struct Step {
        uint32_t price;
        uint16_t length;
        uint32_t distance;
        Recent recent;
    };
    class Bits;

    struct Place {  // a distance, as it is written
        unsigned slot;
        uint32_t rest = 0;
        uint8_t restBits = 0;
    };

    static Place placeOf(uint32_t distance, Recent& recent);
    static Item itemOf(size_t length, uint32_t distance, Recent& recent);
    void findMatches(size_t at, size_t length);
    void choose(size_t at, size_t length);
    Counts collect(size_t at, size_t length, std::vector<Item>& found);
    void packFrame(size_t at, size_t length, Bits& out);
    void sendBlock(Bits& out);
    void sendItems(const Lengths& lengths, Bits& out);

    const size_t m_usedCodes;  // of the main ones, with this window
    const uint32_t m_longestReach;
    MatchFinder<uint32_t> m_finder;
    std::vector<uint8_t> m_data;
    std::vector<Match<uint32_t>> m_matches;  // of all places of a frame
    std::vector<uint32_t> m_matchEnds;       // for each place the end of its own
    std::vector<Step> m_steps;               // the cheapest way to each place
    Recent m_recent{};
    Lengths m_known;  // of the last block: the next one tells what changes

    std::vector<Item> m_items;  // of the block, which may be longer than a frame
    Counts m_counts;
    Prices m_prices;
};
