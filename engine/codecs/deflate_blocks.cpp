#include "engine/codecs/deflate_blocks.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <vector>

#include "common/archives/bytes.h"
#include "engine/codecs/block_inflater.h"

namespace {

// How many bits to skip for a symbol with what belongs to it, and what comes next.
constexpr uint8_t skipMask = 0x3F, isLength = 0x40, isEnd = 0x80;

// The step for each possible run of next bits. One byte for each keeps the tables in the processor's nearest memory.
class Steps {
public:
    // `stepOf` gives the step for a symbol whose code has so many bits.
    template <typename StepOf>
    void build(const uint8_t* lengths, size_t count, StepOf stepOf) {
        std::array<uint16_t, 16> next{}, number{};
        for (size_t i = 0; i < count; ++i) ++number[lengths[i]];
        unsigned longest = 1, code = 0;
        for (unsigned length = 1; length < 16; ++length) {
            next[length] = static_cast<uint16_t>(code);
            if (number[length]) longest = length;
            code = (code + number[length]) << 1;
        }
        m_table.assign(size_t{1} << longest, 0);
        for (size_t symbol = 0; symbol < count; ++symbol) {
            const unsigned length = lengths[symbol];
            if (length == 0) continue;
            size_t reversed = 0;
            for (unsigned bit = 0, value = next[length]++; bit < length; ++bit, value >>= 1)
                reversed = reversed << 1 | (value & 1);
            const uint8_t step = stepOf(symbol, length);
            for (; reversed < m_table.size(); reversed += size_t{1} << length) m_table[reversed] = step;
        }
    }
    // Lets one look skip several symbols, as far as the bits of an entry's place name them.
    void join() {
        const int known = std::countr_zero(m_table.size());
        for (size_t bits = m_table.size(); bits-- > 0;) {  // from above: an entry needs those below as they were
            const uint8_t first = m_table[bits];
            if (first == 0 || first & ~skipMask) continue;
            const uint8_t second = m_table[bits >> first];
            if (second && first + (second & skipMask) <= known) m_table[bits] = static_cast<uint8_t>(first + second);
        }
    }
    uint8_t find(uint64_t bits) const { return m_table[bits & (m_table.size() - 1)]; }

private:
    std::vector<uint8_t> m_table;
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

class Blocks {
public:
    explicit Blocks(std::string_view packed) : m_bits(packed, 0) {}

    DeflateEnd walk() {
        DeflateEnd found;
        bool last = false;
        while (!last) {
            found.lastBlock = m_bits.position();
            m_bits.refill();
            last = m_bits.take(1);
            const unsigned type = m_bits.take(2);
            if (type == 0) {
                skipStored();
            } else {
                BlockInflater::Lengths lengths = BlockInflater::fixedLengths();
                if (type == 2 && !m_inflater->readLengths(m_bits, lengths)) break;
                m_literals.build(lengths.bits.data(), lengths.literals, literalStep);
                m_literals.join();
                m_distances.build(lengths.bits.data() + lengths.literals, lengths.distances, distanceStep);
                skipSymbols();
            }
            if (m_bits.isOver()) break;
            found.end = m_bits.position();
        }
        if (!last || m_bits.isOver()) throw std::logic_error("Deflate data without an end");
        return found;
    }

private:
    void skipStored() {
        ByteReader header(m_bits.bytes());
        const size_t length = header.u16();
        m_bits.skipBytes(4 + length);
    }

    void skipSymbols() {
        while (!m_bits.isOver()) {
            m_bits.refill();
            const uint8_t step = m_literals.find(m_bits.peek());
            m_bits.skip(step & skipMask);
            if (step & isEnd || step == 0) return;
            // No processor foresees where a distance follows, so there is no branch for it.
            const auto follows = static_cast<uint8_t>(-(step >> 6 & 1));
            m_bits.skip(m_distances.find(m_bits.peek()) & follows);
        }
    }

    InflateBits m_bits;
    std::unique_ptr<BlockInflater> m_inflater = std::make_unique<BlockInflater>();
    Steps m_literals, m_distances;
};

}  // namespace

DeflateEnd FindDeflateEnd(std::string_view packed) {
    return Blocks(packed).walk();
}
