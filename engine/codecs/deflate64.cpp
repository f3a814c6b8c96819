/*
 * Inflates raw Deflate or Deflate64 data block by block into the window that WindowDecoder keeps.
 * Each decode() call goes on with the block at hand or reads the header of the next one, then
 * copies stored bytes or decodes symbols until the room or the block is used up. What has to
 * outlive a call is in members: the kind of block, the stored bytes left and the two prefix codes.
 * Both kinds of data share this code and differ only in the last length code and in how many
 * distance codes are valid.
 */
#include "engine/codecs/deflate64.h"

#include <algorithm>
#include <array>

#include "engine/codecs/prefix_code.h"
#include "engine/codecs/window_decoder.h"

namespace {

constexpr unsigned endOfBlock = 256, firstLength = 257, lastLength = 285;
constexpr unsigned literalCodes = 288, distanceCodes = 32, plainDistanceCodes = 30;

// What a code stands for: a base, and how many bits follow that are added to it.
struct Range {
    uint16_t base, extraBits;
};

// Each base is the one before plus the number of values that its extra bits can tell. Code 8
// (symbol 265) has base 11 and 8 / 4 - 1 = 1 bit, for 11 and 12, so code 9 begins at 13. The last
// entry comes out as 259 with 6 bits, which neither kind uses: the constructor of Decoder replaces
// it.
constexpr auto lengthRanges = [] {
    std::array<Range, lastLength - firstLength + 1> ranges{};
    for (uint16_t code = 0, base = 3; code < ranges.size(); ++code) {
        ranges[code] = {base, static_cast<uint16_t>(code < 8 ? 0 : code / 4 - 1)};
        base = static_cast<uint16_t>(base + (1 << ranges[code].extraBits));
    }
    return ranges;
}();

constexpr auto distanceRanges = [] {
    std::array<Range, distanceCodes> ranges{};
    for (uint16_t code = 0, base = 1; code < ranges.size(); ++code) {
        ranges[code] = {base, static_cast<uint16_t>(code < 4 ? 0 : code / 2 - 1)};
        // After code 31, with base 49,153 and 14 bits, this is 65,537 and wraps to 1, which
        // nothing reads.
        base = static_cast<uint16_t>(base + (1 << ranges[code].extraBits));
    }
    return ranges;
}();

class Decoder : public WindowDecoder {
public:
    Decoder(ByteSource& packed, DeflateKind kind)
        : WindowDecoder(packed), m_usedDistances(kind == DeflateKind::Plain ? plainDistanceCodes : distanceCodes) {
        m_lengths.back() = kind == DeflateKind::Plain ? Range{258, 0} : Range{3, 16};
    }

private:
    enum class Within { Nothing, Stored, Coded };

    Step decode() override {
        if (m_within == Within::Nothing && !beginBlock()) return Step::Bad;
        if (m_within == Within::Stored)
            copyStored();
        else if (!decodeSymbols())
            return Step::Bad;
        return m_within == Within::Nothing && m_isLast ? Step::End : Step::More;
    }

    bool beginBlock() {
        enum Type { Stored, Fixed, Dynamic };
        bits.refill();
        m_isLast = bits.take(1);
        const unsigned type = bits.take(2);
        m_within = type == Stored ? Within::Stored : Within::Coded;
        if (type == Stored) {
            bits.skipToByte();
            m_storedLeft = bits.take(16);
            // The length comes twice, the second time with all bits turned: 5 is 0x0005 and
            // 0xFFFA, which differ in every bit.
            return (m_storedLeft ^ bits.take(16)) == 0xFFFF;
        }
        return type == Fixed ? useFixedCodes() : type == Dynamic && readCodes();
    }

    void copyStored() {
        for (; m_storedLeft && hasRoom(); --m_storedLeft) {
            bits.refill();
            put(bits.take(8));
        }
        if (m_storedLeft == 0) m_within = Within::Nothing;
    }

    bool useFixedCodes() {
        if (m_hasFixedCodes) return true;
        std::array<uint8_t, literalCodes> sizes;
        sizes.fill(8);
        std::fill(sizes.begin() + 144, sizes.begin() + 256, 9);
        std::fill(sizes.begin() + 256, sizes.begin() + 280, 7);
        m_literals.build(sizes.data(), literalCodes);
        sizes.fill(5);
        m_distances.build(sizes.data(), distanceCodes);
        return m_hasFixedCodes = true;
    }

    bool readCodes() {
        constexpr uint8_t order[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
        enum : unsigned { RepeatLast = 16, FewZeros = 17, ManyZeros = 18 };
        // The codes of the last fixed block are about to be overwritten, so the next fixed block
        // has to build them again.
        m_hasFixedCodes = false;
        const unsigned literalCount = bits.take(5) + firstLength, distanceCount = bits.take(5) + 1;
        const unsigned smallCount = bits.take(4) + 4, all = literalCount + distanceCount;
        // The largest counts, 31 + 257 and 31 + 1, fill this array exactly. It holds the sizes of
        // the small code first, and they are overwritten once `small` is built.
        std::array<uint8_t, literalCodes + distanceCodes> sizes{};
        for (unsigned i = 0; i < smallCount; ++i) {
            bits.refill();
            sizes[order[i]] = static_cast<uint8_t>(bits.take(3));
        }
        PrefixCode small;
        if (!small.build(sizes.data(), std::size(order))) return false;
        for (unsigned i = 0; i < all;) {
            bits.refill();
            const unsigned symbol = take(small);
            if (symbol > ManyZeros) return false;
            const unsigned size = symbol < RepeatLast ? symbol : symbol == RepeatLast && i ? sizes[i - 1] : 0;
            const unsigned times = symbol < RepeatLast    ? 1
                                   : symbol == RepeatLast ? 3 + bits.take(2)
                                   : symbol == FewZeros   ? 3 + bits.take(3)
                                                          : 11 + bits.take(7);
            // A run may cross from the literal sizes to the distance sizes, as both are one list,
            // but may not go past its end.
            if (times > all - i) return false;
            std::fill_n(sizes.begin() + i, times, static_cast<uint8_t>(size));
            i += times;
        }
        return m_literals.build(sizes.data(), literalCount) &&
               m_distances.build(sizes.data() + literalCount, distanceCount);
    }

    unsigned take(const PrefixCode& code) {
        const PrefixCode::Found found = code.find(bits.peek());
        bits.skip(found.length);
        return found.symbol;
    }
    size_t take(Range range) { return range.base + size_t{bits.take(range.extraBits)}; }

    bool decodeSymbols() {
        while (hasRoom()) {
            bits.refill();
            const unsigned symbol = take(m_literals);
            if (symbol < endOfBlock) {
                put(symbol);
                continue;
            }
            if (symbol == endOfBlock) {
                m_within = Within::Nothing;
                return true;
            }
            // The fixed code also has symbols 286 and 287, for which m_lengths has no entry.
            if (symbol > lastLength) return false;
            const size_t length = take(m_lengths[symbol - firstLength]);
            bits.refill();
            const unsigned code = take(m_distances);
            if (code >= m_usedDistances) return false;
            const size_t distance = take(distanceRanges[code]);
            // A copy cannot begin before the first byte of the output.
            if (distance > written()) return false;
            copy(distance, length);
        }
        return true;
    }

    const unsigned m_usedDistances;
    std::array<Range, lengthRanges.size()> m_lengths = lengthRanges;
    PrefixCode m_literals, m_distances;
    Within m_within = Within::Nothing;
    unsigned m_storedLeft = 0;
    bool m_isLast = false, m_hasFixedCodes = false;
};

}  // namespace

std::unique_ptr<ByteSource> MakeDeflate64Decoder(ByteSource& packed, DeflateKind kind) {
    return std::make_unique<Decoder>(packed, kind);
}
