#include "engine/codecs/deflate_blocks.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <vector>

namespace {

class Bits {
public:
    explicit Bits(std::string_view bytes) : bytes(bytes) {}

    size_t position() const { return at; }
    // At least 56 bits from here on; zeros behind the end.
    uint64_t peek() const {
        const size_t byte = at / 8;
        uint64_t value = 0;
        if (byte + sizeof value <= bytes.size())
            memcpy(&value, bytes.data() + byte, sizeof value);
        else if (byte < bytes.size())
            memcpy(&value, bytes.data() + byte, bytes.size() - byte);
        return value >> at % 8;
    }
    void skip(size_t count) { at += count; }
    unsigned take(unsigned count) {
        const auto value = static_cast<unsigned>(peek() & ((1u << count) - 1));
        at += count;
        return value;
    }
    void align() { at = (at + 7) / 8 * 8; }
    bool isOver() const { return at > bytes.size() * 8; }

private:
    std::string_view bytes;
    size_t at = 0;
};

// How many bits to skip for a symbol with what belongs to it, and what comes next.
constexpr uint8_t skipMask = 0x3F, isLength = 0x40, isEnd = 0x80;

// What each possible run of next bits means. One byte for each keeps the tables in the processor's nearest memory.
template <typename Meaning>
class Codes {
public:
    // `meaning` gives the entry for a symbol whose code has so many bits.
    template <typename MeaningOf>
    void build(const uint8_t* lengths, size_t count, MeaningOf meaning) {
        std::array<uint16_t, 16> next{}, number{};
        for (size_t i = 0; i < count; ++i) ++number[lengths[i]];
        unsigned longest = 1, code = 0;
        for (unsigned length = 1; length < 16; ++length) {
            next[length] = static_cast<uint16_t>(code);
            if (number[length]) longest = length;
            code = (code + number[length]) << 1;
        }
        table.assign(size_t{1} << longest, {});
        for (size_t symbol = 0; symbol < count; ++symbol) {
            const unsigned length = lengths[symbol];
            if (length == 0) continue;
            size_t reversed = 0;
            for (unsigned bit = 0, value = next[length]++; bit < length; ++bit, value >>= 1)
                reversed = reversed << 1 | (value & 1);
            const Meaning entry = meaning(symbol, length);
            for (; reversed < table.size(); reversed += size_t{1} << length) table[reversed] = entry;
        }
    }
    // Lets one look skip several symbols, as far as the bits of an entry's place name them.
    void joinSteps() {
        const int known = std::countr_zero(table.size());
        for (size_t bits = table.size(); bits-- > 0;) {  // from above: an entry needs those below as they were
            const Meaning first = table[bits];
            if (first == 0 || first & ~skipMask) continue;
            const Meaning second = table[bits >> first];
            if (second && first + (second & skipMask) <= known) table[bits] = static_cast<Meaning>(first + second);
        }
    }
    Meaning find(uint64_t bits) const { return table[bits & (table.size() - 1)]; }

private:
    std::vector<Meaning> table;
};

constexpr size_t endOfBlock = 256;

uint8_t literalStep(size_t symbol, unsigned length) {
    if (symbol < endOfBlock) return static_cast<uint8_t>(length);
    if (symbol == endOfBlock) return static_cast<uint8_t>(length | isEnd);
    const size_t more = symbol < 265 || symbol == 285 ? 0 : (symbol - 261) / 4;
    return static_cast<uint8_t>((length + more) | isLength);
}

uint8_t distanceStep(size_t symbol, unsigned length) {
    return static_cast<uint8_t>(length + (symbol < 4 ? 0 : (symbol - 2) / 2));
}

struct LengthCode {
    uint8_t bits = 0, symbol = 0;
};

class Blocks {
public:
    explicit Blocks(std::string_view packed) : bits(packed) {}

    DeflateEnd walk() {
        DeflateEnd found;
        bool last = false;
        while (!last) {
            found.lastBlock = bits.position();
            last = bits.take(1);
            const unsigned type = bits.take(2);
            if (type == 0) {
                skipStored();
            } else {
                type == 1 ? readFixedCodes() : readCodes();
                skipSymbols();
            }
            if (bits.isOver()) throw std::logic_error("Deflate data without an end");
        }
        found.end = bits.position();
        return found;
    }

private:
    void skipStored() {
        bits.align();
        const size_t length = bits.take(16);
        bits.skip(16 + length * 8);
    }

    void readFixedCodes() {
        std::array<uint8_t, 288> lengths;
        std::fill_n(lengths.begin(), 144, 8);
        std::fill_n(lengths.begin() + 144, 112, 9);
        std::fill_n(lengths.begin() + 256, 24, 7);
        std::fill_n(lengths.begin() + 280, 8, 8);
        literals.build(lengths.data(), lengths.size(), literalStep);
        literals.joinSteps();
        lengths.fill(5);
        distances.build(lengths.data(), 32, distanceStep);
    }

    void readCodes() {
        const size_t literalCount = bits.take(5) + 257, distanceCount = bits.take(5) + 1, count = bits.take(4) + 4;
        constexpr uint8_t order[19] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
        std::array<uint8_t, 19> small{};
        for (size_t i = 0; i < count; ++i) small[order[i]] = static_cast<uint8_t>(bits.take(3));
        Codes<LengthCode> lengthCodes;
        lengthCodes.build(small.data(), small.size(), [](size_t symbol, unsigned length) {
            return LengthCode{static_cast<uint8_t>(length), static_cast<uint8_t>(symbol)};
        });
        std::array<uint8_t, 320 + 138> lengths{};
        for (size_t i = 0; i < literalCount + distanceCount;) {
            const LengthCode code = lengthCodes.find(bits.peek());
            bits.skip(code.bits);
            if (code.bits == 0) throw std::logic_error("Deflate data without a code");
            if (code.symbol < 16) {
                lengths[i++] = static_cast<uint8_t>(code.symbol);
                continue;
            }
            const uint8_t repeated = code.symbol == 16 && i ? lengths[i - 1] : 0;
            const unsigned times = code.symbol == 16   ? 3 + bits.take(2)
                                   : code.symbol == 17 ? 3 + bits.take(3)
                                                       : 11 + bits.take(7);
            std::fill_n(lengths.begin() + static_cast<ptrdiff_t>(i), times, repeated);
            i += times;
        }
        literals.build(lengths.data(), literalCount, literalStep);
        literals.joinSteps();
        distances.build(lengths.data() + literalCount, distanceCount, distanceStep);
    }

    void skipSymbols() {
        constexpr unsigned peeked = 56, longestLiteral = 20, longestDistance = 28;
        uint64_t ahead = bits.peek();
        unsigned used = 0;
        const auto look = [&](unsigned needed) {
            if (used + needed <= peeked) return;
            bits.skip(used);
            ahead = bits.peek();
            used = 0;
        };
        while (!bits.isOver()) {
            look(longestLiteral);
            const uint8_t step = literals.find(ahead);
            ahead >>= step & skipMask;
            used += step & skipMask;
            if (step & isLength) {
                look(longestDistance);
                const uint8_t distance = distances.find(ahead);
                ahead >>= distance;
                used += distance;
            } else if (step & isEnd || step == 0) {
                break;
            }
        }
        bits.skip(used);
    }

    Bits bits;
    Codes<uint8_t> literals, distances;
};

}  // namespace

DeflateEnd FindDeflateEnd(std::string_view packed) {
    return Blocks(packed).walk();
}
