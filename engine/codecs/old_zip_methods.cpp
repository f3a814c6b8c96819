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
    SizedDecoder(ByteSource& packed, uint64_t size) : WindowDecoder(packed), size(size) {}

    // Both answer false for damaged data.
    virtual bool readTables() { return true; }
    virtual bool decodeItem() = 0;

    size_t atMostTheRest(size_t length) const { return std::min<uint64_t>(length, size - written()); }

private:
    Step decode() final {
        if (size && !begun && !readTables()) return Step::Bad;
        begun = true;
        while (hasRoom() && written() < size) {
            bits.refill();
            if (!decodeItem() || bits.isOver()) return Step::Bad;
        }
        return written() < size ? Step::More : Step::End;
    }

    const uint64_t size;
    bool begun = false;
};

// LZW whose code size and table are changed by commands in the data.
class ShrinkDecoder : public SizedDecoder {
public:
    ShrinkDecoder(ByteSource& packed, uint64_t size) : SizedDecoder(packed, size) { parents.fill(none); }

private:
    static constexpr unsigned widestCode = 13, codes = 1 << widestCode, escape = 256, firstString = 257;
    static constexpr uint16_t none = UINT16_MAX;

    bool decodeItem() override {
        const unsigned code = bits.take(width);
        if (code == escape) return obey(bits.take(width));
        // The new string is entered first: the code may be that very string, or one that it is the parent of.
        const unsigned added = previous == none ? codes : nextFree;
        if (added < codes) {
            parents[added] = previous;
            suffixes[added] = firstByte;
        }
        size_t length = 0, addedAt = codes;
        unsigned link = code;
        for (; link > escape; link = parents[link]) {
            if (parents[link] == none || length + 1 == backwards.size()) return false;
            if (link == added) addedAt = length;
            backwards[length++] = suffixes[link];
        }
        backwards[length++] = firstByte = static_cast<uint8_t>(link);
        if (addedAt < codes) backwards[addedAt] = firstByte;
        if (added < codes) {
            suffixes[added] = firstByte;
            findFree(added);
        }
        previous = static_cast<uint16_t>(code);
        for (size_t left = atMostTheRest(length); left; --left) put(backwards[--length]);
        return true;
    }

    bool obey(unsigned command) {
        enum : unsigned { Widen = 1, ClearLeaves = 2 };
        if (command == Widen) return ++width <= widestCode;
        if (command != ClearLeaves) return false;
        std::bitset<codes> isParent;
        for (unsigned code = firstString; code < usedEnd; ++code) {
            if (parents[code] != none) isParent.set(parents[code]);
        }
        for (unsigned code = firstString; code < usedEnd; ++code) {
            if (!isParent[code]) parents[code] = none;
        }
        findFree(firstString);
        return true;
    }

    void findFree(unsigned from) {
        for (nextFree = from; nextFree < codes && parents[nextFree] != none;) ++nextFree;
        usedEnd = std::max(usedEnd, nextFree);
    }

    std::array<uint16_t, codes> parents;
    std::array<uint8_t, codes> suffixes{}, backwards;
    unsigned width = 9, nextFree = firstString, usedEnd = firstString;  // no code from usedEnd on was ever in use
    uint16_t previous = none;
    uint8_t firstByte = 0;  // of the previous code's string
};

// Bytes are coded by what usually follows the byte before; among them an escape begins a copy.
class ReduceDecoder : public SizedDecoder {
public:
    ReduceDecoder(ByteSource& packed, uint64_t size, unsigned factor)
        : SizedDecoder(packed, size), lengthBits(8 - factor) {}

private:
    static constexpr unsigned escape = 0x90, shortestCopy = 3;
    struct Followers {
        uint8_t count;
        std::array<uint8_t, 64> bytes;
    };

    bool readTables() override {
        for (size_t byte = followers.size(); byte-- > 0;) {
            bits.refill();
            followers[byte].count = static_cast<uint8_t>(bits.take(6));
            for (unsigned i = 0; i < followers[byte].count; ++i) {
                bits.refill();
                followers[byte].bytes[i] = static_cast<uint8_t>(bits.take(8));
            }
        }
        return true;
    }

    unsigned nextByte() {
        const Followers& usual = followers[last];
        if (usual.count == 0 || bits.take(1)) return last = bits.take(8);
        const unsigned index = bits.take(std::max<unsigned>(1, std::bit_width(usual.count - 1u)));
        damaged |= index >= usual.count;
        return last = usual.bytes[index];
    }

    bool decodeItem() override {
        const unsigned byte = nextByte(), both = byte == escape ? nextByte() : 0;
        if (both == 0) {
            put(byte);
            return !damaged;
        }
        const unsigned lengthMask = (1 << lengthBits) - 1;
        unsigned length = both & lengthMask;
        if (length == lengthMask) length += nextByte();
        copy((both >> lengthBits) * 256 + nextByte() + 1, atMostTheRest(length + shortestCopy));
        return !damaged;
    }

    const unsigned lengthBits;  // of the byte behind an escape; its other bits belong to the distance
    std::array<Followers, 256> followers{};
    unsigned last = 0;
    bool damaged = false;
};

// Bytes and copies with Shannon-Fano codes, which are the canonical ones with every bit inverted.
class ImplodeDecoder : public SizedDecoder {
public:
    ImplodeDecoder(ByteSource& packed, uint64_t size, ImplodeKind kind) : SizedDecoder(packed, size), kind(kind) {}

private:
    static constexpr unsigned byteValues = 256, copyValues = 64;

    bool readTables() override {
        return (!kind.codedLiterals || readCode(literals, byteValues)) && readCode(lengths, copyValues) &&
               readCode(distances, copyValues);
    }

    bool readCode(PrefixCode& code, unsigned values) {
        std::array<uint8_t, byteValues> sizes;
        unsigned filled = 0;
        bits.refill();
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
        const PrefixCode::Found found = code.find(~bits.peek());
        bits.skip(found.length);
        return found.symbol;
    }

    bool decodeItem() override {
        if (bits.take(1)) {
            const unsigned byte = kind.codedLiterals ? take(literals) : bits.take(8);
            put(byte);
            return byte < byteValues;
        }
        const unsigned lowBits = kind.largeWindow ? 7 : 6;
        const unsigned low = bits.take(lowBits), high = take(distances);
        unsigned length = take(lengths);
        if (high >= copyValues || length >= copyValues) return false;
        if (length == copyValues - 1) length += bits.take(8);
        copy((high << lowBits | low) + 1, atMostTheRest(length + (kind.codedLiterals ? 3 : 2)));
        return true;
    }

    const ImplodeKind kind;
    PrefixCode literals, lengths, distances;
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
