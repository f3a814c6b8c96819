#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

// A canonical prefix code that is given by the length of each symbol's code, for bits that come lowest first.
class PrefixCode {
public:
    static constexpr unsigned LongestCode = 16, MostSymbols = 288, NoSymbol = 0x7FF;
    struct Found {
        unsigned symbol, length;
    };

    // False: the lengths ask for more codes than there are. Codes may be left unused; they give NoSymbol.
    bool build(const uint8_t* lengths, size_t number) {
        m_counts.fill(0);
        for (size_t symbol = 0; symbol < number; ++symbol) ++m_counts[lengths[symbol]];
        m_counts[0] = 0;
        std::array<uint32_t, LongestCode + 2> nextCode{}, place{};
        for (unsigned length = 1; length <= LongestCode; ++length) {
            if (nextCode[length] + m_counts[length] > 1u << length) return false;
            nextCode[length + 1] = (nextCode[length] + m_counts[length]) << 1;
            place[length + 1] = place[length] + m_counts[length];
        }
        m_table.fill(0);
        for (size_t symbol = 0; symbol < number; ++symbol) {
            const unsigned length = lengths[symbol];
            if (length == 0) continue;
            m_sorted[place[length]++] = static_cast<uint16_t>(symbol);
            if (length > tableBits) continue;
            for (size_t at = reversed(nextCode[length]++, length); at < m_table.size(); at += size_t{1} << length)
                m_table[at] = static_cast<uint16_t>(symbol << 4 | length);
        }
        return true;
    }

    // The symbol whose code begins these bits.
    Found find(uint64_t bits) const {
        const unsigned entry = m_table[bits & (m_table.size() - 1)];
        return entry ? Found{entry >> 4, entry & 15} : findLong(bits);
    }

private:
    static constexpr unsigned tableBits = 10;

    static size_t reversed(uint32_t code, unsigned length) {
        size_t result = 0;
        for (; length; --length, code >>= 1) result = result << 1 | (code & 1);
        return result;
    }

    Found findLong(uint64_t bits) const {
        unsigned code = 0, first = 0, place = 0;
        for (unsigned length = 1; length <= LongestCode; ++length, bits >>= 1) {
            code = code << 1 | (bits & 1);
            if (code - first < m_counts[length]) return {m_sorted[place + code - first], length};
            place += m_counts[length];
            first = (first + m_counts[length]) << 1;
        }
        return {NoSymbol, LongestCode};
    }

    std::array<uint16_t, 1 << tableBits> m_table;  // symbol and length of the short codes; 0 for the others
    std::array<uint16_t, LongestCode + 1> m_counts;
    std::array<uint16_t, MostSymbols> m_sorted;
};
