#include "engine/codecs/deflate_blocks.h"

#include <algorithm>
#include <array>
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

// For each possible next bits: how many of them the symbol takes, with what follows it, and the symbol itself.
class Codes {
public:
    struct Code {
        uint8_t bits = 0;
        uint16_t symbol = 0;
    };

    // `follows` gives the number of extra bits behind a symbol.
    template <typename Follows>
    void build(const uint8_t* lengths, size_t count, Follows follows) {
        std::array<uint16_t, 16> next{}, number{};
        for (size_t i = 0; i < count; ++i) ++number[lengths[i]];
        longest = 1;
        unsigned code = 0;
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
            const Code entry = {static_cast<uint8_t>(length + follows(symbol)), static_cast<uint16_t>(symbol)};
            for (; reversed < table.size(); reversed += size_t{1} << length) table[reversed] = entry;
        }
    }
    Code find(uint64_t bits) const { return table[bits & ((uint64_t{1} << longest) - 1)]; }

private:
    unsigned longest = 1;
    std::vector<Code> table;
};

constexpr size_t endOfBlock = 256;

unsigned bitsAfterLength(size_t symbol) {
    return symbol < 265 || symbol == 285 ? 0 : static_cast<unsigned>(symbol - 261) / 4;
}

unsigned bitsAfterDistance(size_t symbol) {
    return symbol < 4 ? 0 : static_cast<unsigned>(symbol - 2) / 2;
}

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
        literals.build(lengths.data(), lengths.size(), bitsAfterLength);
        lengths.fill(5);
        distances.build(lengths.data(), 32, bitsAfterDistance);
    }

    void readCodes() {
        const size_t literalCount = bits.take(5) + 257, distanceCount = bits.take(5) + 1, count = bits.take(4) + 4;
        constexpr uint8_t order[19] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
        std::array<uint8_t, 19> small{};
        for (size_t i = 0; i < count; ++i) small[order[i]] = static_cast<uint8_t>(bits.take(3));
        Codes lengthCodes;
        lengthCodes.build(small.data(), small.size(), [](size_t) { return 0; });
        std::array<uint8_t, 320 + 138> lengths{};
        for (size_t i = 0; i < literalCount + distanceCount;) {
            const Codes::Code code = lengthCodes.find(bits.peek());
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
        literals.build(lengths.data(), literalCount, bitsAfterLength);
        distances.build(lengths.data() + literalCount, distanceCount, bitsAfterDistance);
    }

    // A length with its distance takes 48 bits at most, so one look is enough for both.
    void skipSymbols() {
        while (!bits.isOver()) {
            const uint64_t ahead = bits.peek();
            const Codes::Code code = literals.find(ahead);
            bits.skip(code.bits);
            if (code.symbol < endOfBlock && code.bits) continue;
            if (code.symbol == endOfBlock || code.bits == 0) return;
            bits.skip(distances.find(ahead >> code.bits).bits);
        }
    }

    Bits bits;
    Codes literals, distances;
};

}  // namespace

DeflateEnd FindDeflateEnd(std::string_view packed) {
    return Blocks(packed).walk();
}
