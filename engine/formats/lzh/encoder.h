#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "engine/codecs/match_finder.h"
#include "engine/formats/lzh/bit_string.h"
#include "engine/formats/lzh/block_code.h"

// Packs data for "-lh5-" (13 bits of dictionary), "-lh6-" (15) and "-lh7-" (16). Pieces of one file may be packed side
// by side: each becomes whole blocks, and the bits of all of them behind one another are the member's data.
class LzhEncoder {
public:
    explicit LzhEncoder(unsigned dictionaryBits);
    // Matches may reach into `before`, what stands in front of the piece; more than the dictionary is of no use.
    void pack(std::string_view before, std::string_view piece, LzhBitString& out);

private:
    static constexpr size_t positionCodes = 17;
    struct Counts {
        std::array<uint32_t, LzhCharacters> characters{};
        std::array<uint32_t, positionCodes> positions{};
        void add(const Counts& other);
        double bits() const;  // that the items take when their codes fit them
    };
    struct Prices {  // in sixteenths of a bit
        std::array<uint16_t, LzhCharacters> characters;
        std::array<uint16_t, positionCodes> positions;
        void follow(const Counts& counts);
    };
    struct Step {
        uint32_t price;
        uint16_t length, distance;
    };

    void packStretch(size_t at, size_t length, LzhBitString& out);
    void findMatches(size_t at, size_t length);
    void choose(size_t at, size_t length);
    Counts collect(size_t at, size_t length);
    void sendBlock(LzhBitString& out);
    void sendLengths(std::span<const uint8_t> lengths, unsigned countBits, bool special, LzhBitString& out) const;
    void sendCharacterLengths(std::span<const uint8_t> lengths, LzhBitString& out) const;

    const unsigned m_dictionaryBits;
    MatchFinder<uint16_t> m_finder;
    std::vector<uint8_t> m_data;
    std::vector<Match<uint16_t>> m_matches;  // of all places of a stretch
    std::vector<uint32_t> m_matchEnds;       // for each place the end of its own
    std::vector<Step> m_steps;               // the cheapest way to each place
    std::vector<uint32_t> m_items, m_newItems;
    Counts m_counts;  // of `items`
    Prices m_prices;
    bool m_knowsPrices = false;
};
