#include "engine/codecs/bzip2_block_encoder.h"

#include <divsufsort.h>
#include <isa-l/crc.h>

#include <algorithm>
#include <array>
#include <bit>
#include <new>
#include <numeric>
#include <span>
#include <vector>

#include "engine/codecs/bzip2_block.h"
#include "engine/codecs/code_lengths.h"

namespace {

uint32_t crcOfContents(std::string_view text) {
    Bzip2Runs runs{std::string(text)};
    std::array<char, 32 * 1024> piece;
    uint32_t crc = 0;
    while (const size_t length = runs.read(piece.data(), piece.size()))
        crc = crc32_ieee(crc, reinterpret_cast<const unsigned char*>(piece.data()), length);
    return crc;
}

// Where the smallest rotation of a text begins; `twice` holds the text two times. Of two candidates that are equal for
// some bytes, the greater one and all that begin within those bytes are out.
size_t smallestRotation(std::span<const uint8_t> twice) {
    const size_t length = twice.size() / 2;
    size_t one = 0, other = 1;
    for (size_t equal = 0; one < length && other < length && equal < length;) {
        if (twice[one + equal] == twice[other + equal]) {
            ++equal;
            continue;
        }
        if (twice[one + equal] > twice[other + equal]) std::swap(one, other);
        other += equal + 1;
        if (other == one) ++other;
        equal = 0;
    }
    return std::min(one, other);
}

unsigned placeIn(const uint8_t* list, uint8_t value) {
    constexpr uint64_t ones = 0x0101010101010101;
    for (unsigned at = 0;; at += 8) {
        uint64_t word;
        memcpy(&word, list + at, sizeof word);
        word ^= ones * value;
        if (const uint64_t zeros = (word - ones) & ~word & ones << 7)
            return at + static_cast<unsigned>(std::countr_zero(zeros)) / 8;
    }
}

// Keeps its memory from block to block.
class BlockEncoder {
public:
    std::string pack(std::string_view text) {
        const uint32_t origin = sort(text);
        makeSymbols();
        makeCodes();
        Bzip2BitWriter bits;
        bits.putMark(Bzip2BlockMark);
        bits.put(crcOfContents(text), 32);
        bits.put(0, 1);  // not randomised
        bits.put(origin, 24);
        writeValues(bits);
        writeCodes(bits);
        writeSymbols(bits);
        const unsigned filled = bits.fillByte();
        return bits.takeBytes() + static_cast<char>(filled);
    }

private:
    using Frequencies = std::array<uint32_t, Bzip2MostSymbols>;
    using Lengths = std::array<uint8_t, Bzip2MostSymbols>;

    // The format wants the rotations of the text sorted. In its smallest rotation they have the order of the suffixes,
    // for which there is a much faster way. Gives the place of the text itself among them.
    uint32_t sort(std::string_view text) {
        const size_t length = text.size();
        m_twice.resize(2 * length);
        memcpy(m_twice.data(), text.data(), length);
        memcpy(m_twice.data() + length, text.data(), length);
        const size_t shift = smallestRotation(m_twice), own = (length - shift) % length;
        const uint8_t* const rotated = m_twice.data() + shift;
        m_suffixes.resize(length);
        if (divsufsort(rotated, m_suffixes.data(), static_cast<saidx_t>(length)) != 0) throw std::bad_alloc();
        m_sorted.resize(length);
        m_occurs.fill(false);
        uint32_t origin = 0;
        for (size_t place = 0; place < length; ++place) {
            const auto begin = static_cast<size_t>(m_suffixes[place]);
            if (begin == own) origin = static_cast<uint32_t>(place);
            m_occurs[m_sorted[place] = rotated[(begin ? begin : length) - 1]] = true;
        }
        return origin;
    }

    // Symbols 0 and 1 are the digits of how often the last byte repeats; the others are places in the list of recent
    // bytes, and the highest one ends the block.
    void makeSymbols() {
        std::array<uint8_t, 256> recent{};
        unsigned values = 0;
        for (unsigned value = 0; value < m_occurs.size(); ++value) {
            if (m_occurs[value]) recent[values++] = static_cast<uint8_t>(value);
        }
        m_alphabet = values + 2;
        m_symbols.resize(m_sorted.size() + 1);
        uint16_t* out = m_symbols.data();
        size_t run = 0;
        const auto endRun = [&] {
            for (; run; run = (run - 1) / 2) *out++ = (run - 1) & 1;
        };
        for (const uint8_t value : m_sorted) {
            if (value == recent[0]) {
                ++run;
                continue;
            }
            endRun();
            const unsigned place = placeIn(recent.data(), value);
            Bzip2MoveToFront(recent.data(), place);
            *out++ = static_cast<uint16_t>(place + 1);
        }
        endRun();
        *out++ = static_cast<uint16_t>(m_alphabet - 1);
        m_symbols.resize(static_cast<size_t>(out - m_symbols.data()));
    }

    std::span<const uint16_t> group(size_t number) const {
        const size_t begin = number * Bzip2SymbolsPerChoice;
        return std::span(m_symbols).subspan(begin, std::min<size_t>(Bzip2SymbolsPerChoice, m_symbols.size() - begin));
    }

    // Each code begins as the cheap one for an equal share of the symbols. Then every group chooses its best code, and
    // the codes are made anew for the groups that chose them.
    void makeCodes() {
        constexpr size_t symbolsForMoreCodes[] = {200, 600, 1200, 2400};
        constexpr int rounds = 4;
        constexpr uint8_t dear = 15;
        const auto more = std::ranges::upper_bound(symbolsForMoreCodes, m_symbols.size()) - symbolsForMoreCodes;
        m_lengths.resize(Bzip2FewestCodes + static_cast<size_t>(more));
        Frequencies all{};
        for (const uint16_t symbol : m_symbols) ++all[symbol];
        size_t left = m_symbols.size();
        for (size_t code = 0, symbol = 0; code < m_lengths.size(); ++code) {
            m_lengths[code].fill(dear);
            const size_t share = left / (m_lengths.size() - code);
            for (size_t taken = 0; symbol < m_alphabet && (taken == 0 || taken + all[symbol] / 2 <= share); ++symbol) {
                m_lengths[code][symbol] = 0;
                taken += all[symbol];
                left -= all[symbol];
            }
        }
        m_choices.resize((m_symbols.size() + Bzip2SymbolsPerChoice - 1) / Bzip2SymbolsPerChoice);
        for (int round = 0; round < rounds; ++round) improveCodes();
    }

    void improveCodes() {
        constexpr unsigned priceBits = 10;  // enough for a group, so one sum holds its price in every code
        std::array<uint64_t, Bzip2MostSymbols> prices{};
        for (size_t code = 0; code < m_lengths.size(); ++code) {
            for (size_t symbol = 0; symbol < m_alphabet; ++symbol)
                prices[symbol] |= uint64_t{m_lengths[code][symbol]} << code * priceBits;
        }
        std::array<Frequencies, Bzip2MostCodes> frequencies{};
        for (size_t number = 0; number < m_choices.size(); ++number) {
            uint64_t sum = 0;
            for (const uint16_t symbol : group(number)) sum += prices[symbol];
            const auto price = [sum](size_t code) { return sum >> code * priceBits & ((1 << priceBits) - 1); };
            size_t best = 0;
            for (size_t code = 1; code < m_lengths.size(); ++code) {
                if (price(code) < price(best)) best = code;
            }
            m_choices[number] = static_cast<uint8_t>(best);
            for (const uint16_t symbol : group(number)) ++frequencies[best][symbol];
        }
        for (size_t code = 0; code < m_lengths.size(); ++code) {
            for (uint32_t& frequency : frequencies[code]) frequency = std::max(frequency, 1u);  // each needs a code
            MakeCodeLengths(std::span(frequencies[code]).first(m_alphabet), m_lengths[code]);
        }
    }

    // Which bytes occur, in rows of sixteen.
    void writeValues(Bzip2BitWriter& bits) const {
        std::array<uint32_t, 16> rows{};
        for (unsigned value = 0; value < m_occurs.size(); ++value)
            rows[value / 16] = rows[value / 16] << 1 | m_occurs[value];
        for (const uint32_t row : rows) bits.put(row != 0, 1);
        for (const uint32_t row : rows) {
            if (row) bits.put(row, 16);
        }
    }

    // The choices as places in a list of recent ones, and the lengths as steps up and down.
    void writeCodes(Bzip2BitWriter& bits) const {
        constexpr uint32_t longer = 0b10, shorter = 0b11;
        bits.put(static_cast<uint32_t>(m_lengths.size()), 3);
        bits.put(static_cast<uint32_t>(m_choices.size()), 15);
        std::array<uint8_t, 8> recent;
        std::iota(recent.begin(), recent.end(), uint8_t{0});
        for (const uint8_t choice : m_choices) {
            const unsigned place = placeIn(recent.data(), choice);
            std::rotate(recent.begin(), recent.begin() + place, recent.begin() + place + 1);
            bits.put((2u << place) - 2, place + 1);
        }
        for (const Lengths& code : m_lengths) {
            unsigned length = code[0];
            bits.put(length, 5);
            for (size_t symbol = 0; symbol < m_alphabet; ++symbol) {
                for (; length < code[symbol]; ++length) bits.put(longer, 2);
                for (; length > code[symbol]; --length) bits.put(shorter, 2);
                bits.put(0, 1);
            }
        }
    }

    void writeSymbols(Bzip2BitWriter& bits) const {
        std::array<std::array<uint16_t, Bzip2MostSymbols>, Bzip2MostCodes> codes;
        for (size_t code = 0; code < m_lengths.size(); ++code) MakeCodes(m_lengths[code], codes[code]);
        for (size_t number = 0; number < m_choices.size(); ++number) {
            const auto& code = codes[m_choices[number]];
            const Lengths& length = m_lengths[m_choices[number]];
            for (const uint16_t symbol : group(number)) bits.put(code[symbol], length[symbol]);
        }
    }

    std::vector<uint8_t> m_twice, m_sorted;  // `sorted`: the byte before each rotation
    std::vector<saidx_t> m_suffixes;
    std::array<bool, 256> m_occurs{};
    size_t m_alphabet = 0;
    std::vector<uint16_t> m_symbols;
    std::vector<Lengths> m_lengths;  // of each code
    std::vector<uint8_t> m_choices;  // the code for each group of symbols
};

}  // namespace

std::string PackBzip2Block(std::string_view text) {
    thread_local BlockEncoder encoder;
    return encoder.pack(text);
}
