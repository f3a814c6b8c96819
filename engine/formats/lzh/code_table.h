#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engine/formats/lzh/bits.h"

// A Huffman code as decoders need it: codes up to `Direct` bits are found at once, longer ones by their length.
template <unsigned Direct, size_t Symbols>
class LzhCodeTable {
public:
    // The one symbol takes no bits.
    void setSingle(unsigned symbol) { m_direct.fill({static_cast<uint16_t>(symbol), 0}); }

    // False when no complete code has these lengths. All 0 stands for a code that is never used.
    bool build(std::span<const uint8_t> lengths) {
        std::array<uint32_t, 17> counts{}, next{};
        for (const uint8_t length : lengths) {
            if (length > 16) return false;
            ++counts[length];
        }
        uint32_t code = 0, place = 0;
        for (unsigned length = 1; length <= 16; ++length) {
            const uint32_t weight = 1u << (16 - length);
            m_first[length] = code;
            m_offset[length] = next[length] = place;
            code += counts[length] * weight;
            m_limit[length] = code;
            place += counts[length];
        }
        if (code == 0) return setSingle(0), true;
        if (code != 0x10000) return false;
        for (size_t symbol = 0; symbol < lengths.size(); ++symbol) {
            const unsigned length = lengths[symbol];
            if (length == 0) continue;
            const uint32_t index = next[length]++;
            m_ordered[index] = static_cast<uint16_t>(symbol);
            if (length > Direct) continue;
            const uint32_t begin = (m_first[length] + ((index - m_offset[length]) << (16 - length))) >> (16 - Direct);
            const Entry entry{static_cast<uint16_t>(symbol), static_cast<uint16_t>(length)};
            std::fill_n(m_direct.begin() + begin, 1u << (Direct - length), entry);
        }
        const uint32_t longCodes = m_limit[Direct] >> (16 - Direct);
        std::fill(m_direct.begin() + longCodes, m_direct.end(), Entry{0, Long});
        return true;
    }

    // The caller has filled the bits.
    unsigned read(LzhBits& bits) const {
        const Entry entry = m_direct[bits.peek(Direct)];
        if (entry.length != Long) {
            bits.drop(entry.length);
            return entry.symbol;
        }
        const uint32_t code = bits.peek(16);
        unsigned length = Direct + 1;
        while (code >= m_limit[length]) ++length;
        bits.drop(length);
        return m_ordered[m_offset[length] + ((code - m_first[length]) >> (16 - length))];
    }

private:
    struct Entry {
        uint16_t symbol, length;
    };
    static constexpr uint16_t Long = 255;
    std::array<Entry, 1u << Direct> m_direct;
    std::array<uint16_t, Symbols> m_ordered;
    std::array<uint32_t, 17> m_first, m_offset, m_limit;  // by length, codes moved up to 16 bits
};
