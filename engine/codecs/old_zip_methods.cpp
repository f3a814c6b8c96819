/*
 * Unpacks the zip methods shrink, reduce and implode, each of which stops when the size given at
 * the start is reached. SizedDecoder holds the loop they share: it has the tables read once, then
 * refills the bits and asks for one item after another while the window has room. An item puts
 * bytes into the window or copies from it, and anything longer than one byte is cut with
 * atMostTheRest(). False from any of these steps ends the decoding as damaged.
 */
#include "engine/codecs/old_zip_methods.h"

#include <algorithm>
#include <array>
#include <bit>
#include <bitset>

#include "engine/codecs/prefix_code.h"
#include "engine/codecs/window_decoder.h"

namespace {

// A decoder that ends after a known number of bytes.
class SizedDecoder : public WindowDecoder {
protected:
    SizedDecoder(ByteSource& packed, uint64_t size) : WindowDecoder(packed), m_size(size) {}

    // Both answer false for damaged data.
    virtual bool readTables() { return true; }
    virtual bool decodeItem() = 0;

    // With 10 bytes to go, a copy of 18 gives 10. The difference cannot wrap, as items are asked
    // for only while written() is below m_size.
    size_t atMostTheRest(size_t length) const { return std::min<uint64_t>(length, m_size - written()); }

private:
    Step decode() final {
        // A file of no bytes ends without a look at its tables.
        if (m_size && !m_begun && !readTables()) return Step::Bad;
        m_begun = true;
        while (hasRoom() && written() < m_size) {
            bits.refill();
            if (!decodeItem() || bits.isOver()) return Step::Bad;
        }
        return written() < m_size ? Step::More : Step::End;
    }

    const uint64_t m_size;
    bool m_begun = false;
};

// LZW whose code size and table are changed by commands in the data.
class ShrinkDecoder : public SizedDecoder {
public:
    ShrinkDecoder(ByteSource& packed, uint64_t size) : SizedDecoder(packed, size) { m_parents.fill(none); }

private:
    static constexpr unsigned widestCode = 13, codes = 1 << widestCode, escape = 256, firstString = 257;
    static constexpr uint16_t none = UINT16_MAX;

    bool decodeItem() override {
        const unsigned code = bits.take(m_width);
        if (code == escape) return obey(bits.take(m_width));
        // The new string is entered first: the code may be that very string, or one that it is the parent of.
        const unsigned added = m_previous == none ? codes : m_nextFree;
        if (added < codes) {
            m_parents[added] = m_previous;
            m_suffixes[added] = m_firstByte;
        }
        size_t length = 0, addedAt = codes;
        unsigned link = code;
        for (; link > escape; link = m_parents[link]) {
            // A parent of `none` marks a free code. The limit on the length also ends walks in a
            // circle: ClearLeaves can free the previous code, and when that number is given out
            // next, the entry becomes its own parent. One place stays free for the first byte.
            if (m_parents[link] == none || length + 1 == m_backwards.size()) return false;
            if (link == added) addedAt = length;
            m_backwards[length++] = m_suffixes[link];
        }
        m_backwards[length++] = m_firstByte = static_cast<uint8_t>(link);
        if (addedAt < codes) m_backwards[addedAt] = m_firstByte;
        if (added < codes) {
            m_suffixes[added] = m_firstByte;
            findFree(added);
        }
        m_previous = static_cast<uint16_t>(code);
        for (size_t left = atMostTheRest(length); left; --left) put(m_backwards[--length]);
        return true;
    }

    bool obey(unsigned command) {
        enum : unsigned { Widen = 1, ClearLeaves = 2 };
        if (command == Widen) return ++m_width <= widestCode;
        if (command != ClearLeaves) return false;
        // All parents are marked before any code is freed, so only the present leaves go. In a
        // chain where 259 hangs on 258 and 258 on 257, just 259 is freed; 258 stays until another
        // command.
        std::bitset<codes> isParent;
        for (unsigned code = firstString; code < m_usedEnd; ++code) {
            if (m_parents[code] != none) isParent.set(m_parents[code]);
        }
        for (unsigned code = firstString; code < m_usedEnd; ++code) {
            if (!isParent[code]) m_parents[code] = none;
        }
        findFree(firstString);
        return true;
    }

    void findFree(unsigned from) {
        for (m_nextFree = from; m_nextFree < codes && m_parents[m_nextFree] != none;) ++m_nextFree;
        m_usedEnd = std::max(m_usedEnd, m_nextFree);
    }

    std::array<uint16_t, codes> m_parents;
    std::array<uint8_t, codes> m_suffixes{}, m_backwards;
    unsigned m_width = 9, m_nextFree = firstString, m_usedEnd = firstString;  // no code from usedEnd on was ever in use
    uint16_t m_previous = none;
    uint8_t m_firstByte = 0;  // of the previous code's string
};

// Bytes are coded by what usually follows the byte before; among them an escape begins a copy.
class ReduceDecoder : public SizedDecoder {
public:
    ReduceDecoder(ByteSource& packed, uint64_t size, unsigned factor)
        : SizedDecoder(packed, size), m_lengthBits(8 - factor) {}

private:
    static constexpr unsigned escape = 0x90, shortestCopy = 3;
    struct Followers {
        uint8_t count;
        std::array<uint8_t, 64> bytes;
    };

    bool readTables() override {
        for (size_t byte = m_followers.size(); byte-- > 0;) {
            bits.refill();
            m_followers[byte].count = static_cast<uint8_t>(bits.take(6));
            for (unsigned i = 0; i < m_followers[byte].count; ++i) {
                bits.refill();
                m_followers[byte].bytes[i] = static_cast<uint8_t>(bits.take(8));
            }
        }
        return true;
    }

    unsigned nextByte() {
        const Followers& usual = m_followers[m_last];
        if (usual.count == 0 || bits.take(1)) return m_last = bits.take(8);
        // Five followers take bit_width(4) = 3 bits, and a single one still takes 1. The index can
        // pass `count` but not the array, as six bits reach 63 at most; nextByte() only notes the
        // damage, and decodeItem() reports it.
        const unsigned index = bits.take(std::max<unsigned>(1, std::bit_width(usual.count - 1u)));
        m_damaged |= index >= usual.count;
        return m_last = usual.bytes[index];
    }

    bool decodeItem() override {
        const unsigned byte = nextByte(), both = byte == escape ? nextByte() : 0;
        if (both == 0) {
            put(byte);
            return !m_damaged;
        }
        // With a factor of 4 the mask is 15. A byte of 0x2F then has length 15, so another byte,
        // say 10, is added, and with shortestCopy that makes 28. The distance byte comes after it:
        // 5 gives 2 * 256 + 5 + 1 = 518.
        const unsigned lengthMask = (1 << m_lengthBits) - 1;
        unsigned length = both & lengthMask;
        if (length == lengthMask) length += nextByte();
        copy((both >> m_lengthBits) * 256 + nextByte() + 1, atMostTheRest(length + shortestCopy));
        return !m_damaged;
    }

    const unsigned m_lengthBits;  // of the byte behind an escape; its other bits belong to the distance
    std::array<Followers, 256> m_followers{};
    // Set by every nextByte(), so bytes of lengths and distances choose the next followers, too.
    unsigned m_last = 0;
    bool m_damaged = false;
};

// Bytes and copies with Shannon-Fano codes, which are the canonical ones with every bit inverted.
class ImplodeDecoder : public SizedDecoder {
public:
    ImplodeDecoder(ByteSource& packed, uint64_t size, ImplodeKind kind) : SizedDecoder(packed, size), m_kind(kind) {}

private:
    static constexpr unsigned byteValues = 256, copyValues = 64;

    bool readTables() override {
        return (!m_kind.codedLiterals || readCode(m_literals, byteValues)) && readCode(m_lengths, copyValues) &&
               readCode(m_distances, copyValues);
    }

    bool readCode(PrefixCode& code, unsigned values) {
        std::array<uint8_t, byteValues> sizes;
        unsigned filled = 0;
        bits.refill();
        // The sizes come in runs: 1 and then 3 stand for size 2 for four values. The runs must
        // fill the table exactly, neither more nor less.
        for (unsigned groups = bits.take(8) + 1; groups; --groups) {
            bits.refill();
            const unsigned size = bits.take(4) + 1, times = bits.take(4) + 1;
            if (times > values - filled) return false;
            std::fill_n(sizes.begin() + filled, times, static_cast<uint8_t>(size));
            filled += times;
        }
        return filled == values && code.build(sizes.data(), values);
    }

    unsigned take(const PrefixCode& code) {
        // The bits are inverted here rather than the codes, so PrefixCode can be used as it is.
        const PrefixCode::Found found = code.find(~bits.peek());
        bits.skip(found.length);
        return found.symbol;
    }

    bool decodeItem() override {
        if (bits.take(1)) {
            const unsigned byte = m_kind.codedLiterals ? take(m_literals) : bits.take(8);
            put(byte);
            return byte < byteValues;
        }
        const unsigned lowBits = m_kind.largeWindow ? 7 : 6;
        // The order is fixed: low bits, distance code, length code, and the extra byte only for
        // length 63. In a large window, high 2 and low 5 give (2 << 7 | 5) + 1 = 262; the farthest
        // is 8,192 there and 4,096 otherwise.
        const unsigned low = bits.take(lowBits), high = take(m_distances);
        unsigned length = take(m_lengths);
        if (high >= copyValues || length >= copyValues) return false;
        if (length == copyValues - 1) length += bits.take(8);
        copy((high << lowBits | low) + 1, atMostTheRest(length + (m_kind.codedLiterals ? 3 : 2)));
        return true;
    }

    const ImplodeKind m_kind;
    PrefixCode m_literals, m_lengths, m_distances;
};

}  // namespace

std::unique_ptr<ByteSource> MakeShrinkDecoder(ByteSource& packed, uint64_t size) {
    return std::make_unique<ShrinkDecoder>(packed, size);
}

std::unique_ptr<ByteSource> MakeReduceDecoder(ByteSource& packed, uint64_t size, unsigned factor) {
    return std::make_unique<ReduceDecoder>(packed, size, factor);
}

std::unique_ptr<ByteSource> MakeImplodeDecoder(ByteSource& packed, uint64_t size, ImplodeKind kind) {
    return std::make_unique<ImplodeDecoder>(packed, size, kind);
}
