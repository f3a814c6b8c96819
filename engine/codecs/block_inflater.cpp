/*
 * Decodes Deflate blocks one at a time into a growing room of symbols, which are bytes or 16-bit
 * units. block reads the three header bits and then either copies stored bytes or prepares the two
 * code tables and runs coded. Tables are built from code lengths, which are fixed or read from the
 * stream with a third, small table. They stay in the object between calls, so canBegin and blocks
 * with their own codes overwrite those of the block before. The answer tells whether the block
 * ended, was the last, ran out of input, was damaged or grew too long.
 */
#include "engine/codecs/block_inflater.h"

#include <algorithm>

namespace {

// An entry has the literal flag in bit 31, the value in bits 16 to 30, the flags for special cases
// in bits 13 to 15, the number of extra bits in bits 8 to 12 and the bits to skip in the lowest
// byte.
constexpr uint32_t literal = 1u << 31, special = 0x8000, table = 0x4000, blockEnd = 0x2000;
constexpr uint32_t noCode = special;  // neither a table nor the end
constexpr size_t longestMatch = 258;

constexpr uint32_t entryOf(uint32_t value, uint32_t extraBits = 0) {
    return value << 16 | extraBits << 8;
}
uint32_t valueOf(uint32_t entry) {
    // The mask drops the literal flag. The largest value, the distance 24,577, fits into 15 bits.
    return entry >> 16 & 0x7FFF;
}
unsigned extraOf(uint32_t entry) {
    return entry >> 8 & 0x1F;
}
unsigned lengthOf(uint32_t entry) {
    return entry & 0xFF;
}

// Symbols 257 to 264 are the lengths 3 to 10. From 265 on, four symbols at a time share a number
// of extra bits: 270 has (270 - 261) / 4 = 2 of them and begins at 3 + (5 << 2) = 23.
uint32_t literalMeaning(size_t symbol) {
    if (symbol < 256) return entryOf(static_cast<uint32_t>(symbol)) | literal;
    if (symbol == 256) return special | blockEnd;
    if (symbol == 285) return entryOf(longestMatch);
    if (symbol > 285) return noCode;
    if (symbol < 265) return entryOf(static_cast<uint32_t>(symbol - 254));
    const auto extra = static_cast<uint32_t>(symbol - 261) / 4;
    return entryOf(static_cast<uint32_t>(3 + ((4 + (symbol - 265) % 4) << extra)), extra);
}

// Two symbols at a time share a number of extra bits: 10 has 4 of them and begins at 1 + (2 << 4)
// = 33.
uint32_t distanceMeaning(size_t symbol) {
    if (symbol > 29) return noCode;
    if (symbol < 4) return entryOf(static_cast<uint32_t>(symbol + 1));
    const auto extra = static_cast<uint32_t>(symbol - 2) / 2;
    return entryOf(static_cast<uint32_t>(1 + ((2 + symbol % 2) << extra)), extra);
}

// Copies a match. Up to 8 bytes more than its length are written.
template <typename Symbol>
void copyMatch(Symbol* to, size_t distance, size_t length) {
    // Whole steps are right only if the source lies at least one step back. With a shorter
    // distance the copy must read what it has just written: distance 2 and length 5 after "ab"
    // give "ababa".
    constexpr size_t step = 8 / sizeof(Symbol);
    const Symbol* from = to - distance;
    if (distance >= step) {
        for (Symbol* const end = to + length; to < end; to += step, from += step) memcpy(to, from, 8);
    } else if (distance == 1) {
        std::fill_n(to, length, *from);
    } else {
        while (length--) *to++ = *from++;
    }
}

}  // namespace

// False: no code of this kind. `mayLack`: a single code, or none, need not fill the table.
template <size_t Size, unsigned Bits>
template <typename Meaning>
bool BlockInflater::Codes<Size, Bits>::build(const uint8_t* lengths, size_t number, bool mayLack, Meaning meaning) {
    std::array<uint16_t, longestCode + 1> count{}, next{};
    for (size_t i = 0; i < number; ++i) ++count[lengths[i]];
    const size_t used = number - count[0];
    // Unused symbols must not push up the first code of length 1.
    count[0] = 0;
    // Counts the codes still free at each length. Lengths 2, 1, 3, 3 leave 1, 1 and 0, and the
    // first codes are 0, 10 and 110. Below zero there are more codes than fit.
    int left = 1;
    for (unsigned length = 1; length <= longestCode; ++length) {
        left = (left << 1) - count[length];
        if (left < 0) return false;
        next[length] = static_cast<uint16_t>((next[length - 1] + count[length - 1]) << 1);
    }
    if (left > 0) {
        if (!mayLack || used > 1) return false;
        // A full set of codes writes each slot it can reach, but here slots stay open and would
        // keep entries of an earlier table.
        entries.fill(noCode);
    }
    constexpr unsigned deeper = longestCode - Bits;
    // Second tables are laid out behind the first one. The start value equals no real prefix.
    size_t free = size_t{1} << Bits, lastPrefix = SIZE_MAX, inner = 0;
    // Long codes with one beginning stand together when they are taken by length.
    std::array<uint16_t, 320> order;
    std::array<uint16_t, longestCode + 2> place{};
    for (unsigned length = 1; length <= longestCode; ++length)
        place[length + 1] = static_cast<uint16_t>(place[length] + count[length]);
    for (size_t symbol = 0; symbol < number; ++symbol) {
        if (lengths[symbol]) order[place[lengths[symbol]]++] = static_cast<uint16_t>(symbol);
    }
    for (size_t i = 0; i < used; ++i) {
        const size_t symbol = order[i];
        const unsigned length = lengths[symbol];
        size_t code = 0;
        // Codes arrive with their highest bit first while the buffer gives its lowest bit first,
        // so the index is the code reversed: 110 becomes 011.
        for (unsigned bit = 0, value = next[length]++; bit < length; ++bit, value >>= 1) code = code << 1 | (value & 1);
        if (length <= Bits) {
            const Entry entry = meaning(symbol) | length;
            // The bits above a short code belong to what follows, so each of their values needs
            // the entry: a 3-bit code with index 3 fills 3, 11, 19 and so on.
            for (; code < size_t{1} << Bits; code += size_t{1} << length) entries[code] = entry;
            continue;
        }
        const size_t prefix = code & ((size_t{1} << Bits) - 1);
        if (prefix != lastPrefix) {
            lastPrefix = prefix;
            inner = free;
            // Each second table has room for the longest possible code, even if its own codes are
            // shorter.
            free += size_t{1} << deeper;
            if (free > Size) return false;
            entries[prefix] = entryOf(static_cast<uint32_t>(inner)) | special | table | Bits;
        }
        // The first table's bits are skipped before this entry is used, so only the rest of the
        // length counts.
        const Entry entry = meaning(symbol) | (length - Bits);
        for (code >>= Bits; code < size_t{1} << deeper; code += size_t{1} << (length - Bits))
            entries[inner + code] = entry;
    }
    return true;
}

bool BlockInflater::build(const Lengths& lengths) {
    const uint8_t* const bits = lengths.bits.data();
    // Cleared before building, since even a failed attempt may have overwritten the fixed tables.
    m_hasFixedCodes = false;
    // Without a code for symbol 256 the block could not end. Distances may be missing, as a block
    // of literals needs none.
    return bits[256] && m_literals.build(bits, lengths.literals, false, literalMeaning) &&
           m_distances.build(bits + lengths.literals, lengths.distances, true, distanceMeaning);
}

// Symbols 286, 287 and the distances 30 and 31 are there only to fill the tables. Their meaning is
// noCode, so data that uses them is refused.
BlockInflater::Lengths BlockInflater::fixedLengths() {
    Lengths lengths{.literals = 288, .distances = 32};
    const auto begin = lengths.bits.begin();
    std::fill_n(begin, 144, 8);
    std::fill_n(begin + 144, 112, 9);
    std::fill_n(begin + 256, 24, 7);
    std::fill_n(begin + 280, 8, 8);
    std::fill_n(begin + 288, 32, 5);
    return lengths;
}

bool BlockInflater::readLengths(InflateBits& bits, Lengths& lengths) {
    constexpr uint8_t order[19] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
    bits.refill();
    lengths.literals = bits.take(5) + 257;
    lengths.distances = bits.take(5) + 1;
    const size_t count = bits.take(4) + 4;
    // The fields could say up to 288 and 32, but the symbols beyond these limits have no meaning.
    if (lengths.literals > 286 || lengths.distances > 30) return false;
    std::array<uint8_t, 19> small{};
    unsigned filled = 0;
    for (size_t i = 0; i < count; ++i) {
        // By now 14 + 36 = 50 bits are taken. All 19 lengths would bring it to 71, more than one
        // refill can promise.
        if (i == 12) bits.refill();
        const unsigned length = bits.take(3);
        small[order[i]] = static_cast<uint8_t>(length);
        // Adds each code's share of the 128 slots: lengths 1, 2 and 2 give 64 + 32 + 32, which is
        // full. Other sums are refused before a table is built.
        if (length) filled += 128u >> length;
    }
    if (filled != 128) return false;
    if (!m_lengthCodes.build(small.data(), small.size(), false,
                             [](size_t symbol) { return entryOf(static_cast<uint32_t>(symbol)); }))
        return false;
    // Literal and distance lengths form one run, so a repeat may cross from the first kind into
    // the second.
    const size_t all = lengths.literals + lengths.distances;
    for (size_t i = 0; i < all;) {
        bits.refill();
        if (bits.isOver()) return false;
        // These codes have at most 7 bits, so one look is enough and no second table exists.
        const Entry code = m_lengthCodes.entries[bits.peek() & 127];
        bits.skip(lengthOf(code));
        const uint32_t symbol = valueOf(code);
        if (symbol < 16) {
            lengths.bits[i++] = static_cast<uint8_t>(symbol);
            continue;
        }
        // Symbol 16 repeats the length before it, which the first place does not have.
        if (symbol == 16 && i == 0) return false;
        const uint8_t repeated = symbol == 16 ? lengths.bits[i - 1] : 0;
        // The repeats are 3 to 6 for symbol 16, 3 to 10 for 17 and 11 to 138 for 18.
        const size_t times = symbol == 16 ? 3 + bits.take(2) : symbol == 17 ? 3 + bits.take(3) : 11 + bits.take(7);
        if (times > all - i) return false;
        std::fill_n(lengths.bits.begin() + static_cast<ptrdiff_t>(i), times, repeated);
        i += times;
    }
    return !bits.isOver();
}

bool BlockInflater::readCodes(InflateBits& bits) {
    Lengths lengths;
    return readLengths(bits, lengths) && build(lengths);
}

// Takes the bits by value, so the caller's position stays. Only a block that is not the last and
// brings its own codes is recognized; the tables are overwritten in the attempt.
bool BlockInflater::canBegin(InflateBits bits) {
    constexpr unsigned ownCodes = 2 << 1;  // behind the bit that is set in the last block
    bits.refill();
    return bits.take(3) == ownCodes && readCodes(bits);
}

template <typename Symbol>
BlockInflater::End BlockInflater::stored(InflateBits& bits, InflateRoom<Symbol>& room, size_t longest) {
    const std::string_view header = bits.bytes();
    if (header.size() < 4) return Cut;
    const auto number = [&](size_t at) {
        return static_cast<uint8_t>(header[at]) | static_cast<size_t>(static_cast<uint8_t>(header[at + 1])) << 8;
    };
    const size_t length = number(0);
    // The second number is the first with all bits inverted: length 5 is 05 00 FA FF.
    if ((length ^ number(2)) != 0xFFFF) return Bad;
    if (header.size() - 4 < length) return Cut;
    if (length > longest) return TooLong;
    Symbol* const symbols = room.reserve(length) + room.size;
    // Goes through uint8_t because a signed char FF would become FFFF in a 16-bit symbol.
    std::transform(header.begin() + 4, header.begin() + 4 + static_cast<ptrdiff_t>(length), symbols,
                   [](char byte) { return static_cast<Symbol>(static_cast<uint8_t>(byte)); });
    bits.skipBytes(4 + length);
    room.size += length;
    return Next;
}

template <typename Symbol>
BlockInflater::End BlockInflater::coded(InflateBits& bitsOutside, InflateRoom<Symbol>& room, size_t longest) {
    // The inner loop tests for room once per round. A round can write 2 literals, a match of 258
    // and 8 more, 268 symbols at most, which the slack of 274 covers.
    constexpr size_t together = 1 << 16, slack = longestMatch + 16;
    constexpr uint64_t literalMask = (1 << literalBits) - 1, distanceMask = (1 << distanceBits) - 1;
    constexpr uint64_t deepLiteralMask = (1 << (longestCode - literalBits)) - 1;
    constexpr uint64_t deepDistanceMask = (1 << (longestCode - distanceBits)) - 1;
    const size_t begin = room.size;
    InflateBits bits = bitsOutside;
    // All returns go through here: the position is written back, and unless the block ended, its
    // symbols are dropped from the room.
    const auto end = [&](End answer) {
        bitsOutside = bits;
        if (answer != Next) room.size = begin;
        return answer;
    };
    // The limit is tested once per batch, so a block that ends within its last batch may be longer
    // than `longest`.
    while (room.size - begin <= longest) {
        // Pointers are taken anew for each batch, as reserve may move the symbols.
        Symbol* const symbols = room.reserve(together + slack);
        Symbol* at = symbols + room.size;
        Symbol* const enough = at + together;
        while (at < enough) {
            // One refill serves three short literals, or a copy: 15 and 5 bits for its length, 15 and 13 for the
            // distance.
            bits.refill();
            if (bits.isOver()) return end(Cut);
            Entry code = m_literals.entries[bits.peek() & literalMask];
            if (code & literal) {
                bits.skip(lengthOf(code));
                *at++ = static_cast<Symbol>(valueOf(code));
                code = m_literals.entries[bits.peek() & literalMask];
                if (code & literal) {
                    bits.skip(lengthOf(code));
                    *at++ = static_cast<Symbol>(valueOf(code));
                    code = m_literals.entries[bits.peek() & literalMask];
                }
                // The entry found above stays valid, because a refill only adds bits above those
                // already there.
                bits.refill();
            }
            if (code & special) {
                if (code & table) {
                    bits.skip(literalBits);
                    code = m_literals.entries[valueOf(code) + (bits.peek() & deepLiteralMask)];
                }
                if (code & special) {
                    // Behind the end of the input the bits are not real, so a meaningless code
                    // there means Cut, not Bad.
                    if (!(code & blockEnd)) return end(bits.isOver() ? Cut : Bad);
                    bits.skip(lengthOf(code));
                    // An end mark that needed bits from behind the end does not count.
                    if (bits.isOver()) return end(Cut);
                    room.size = static_cast<size_t>(at - symbols);
                    return end(Next);
                }
            }
            bits.skip(lengthOf(code));
            if (code & literal) {
                *at++ = static_cast<Symbol>(valueOf(code));
                continue;
            }
            const size_t length = valueOf(code) + bits.take(extraOf(code));
            code = m_distances.entries[bits.peek() & distanceMask];
            if (code & special) {
                if (!(code & table)) return end(bits.isOver() ? Cut : Bad);
                bits.skip(distanceBits);
                code = m_distances.entries[valueOf(code) + (bits.peek() & deepDistanceMask)];
                if (code & special) return end(bits.isOver() ? Cut : Bad);
            }
            bits.skip(lengthOf(code));
            const size_t distance = valueOf(code) + bits.take(extraOf(code));
            // Measured from the start of the room, so a match may reach into earlier blocks but
            // not before the first symbol.
            if (distance > static_cast<size_t>(at - symbols)) return end(bits.isOver() ? Cut : Bad);
            copyMatch(at, distance, length);
            at += length;
        }
        room.size = static_cast<size_t>(at - symbols);
    }
    return end(TooLong);
}

template <typename Symbol>
BlockInflater::End BlockInflater::block(InflateBits& bits, InflateRoom<Symbol>& room, size_t longest) {
    bits.refill();
    const bool last = bits.take(1);
    const unsigned type = bits.take(2);
    End end = Bad;
    if (type == 0) {
        end = stored(bits, room, longest);
    } else if (type == 1) {
        // The fixed tables are built once and serve until a block with its own codes replaces
        // them.
        if (!m_hasFixedCodes) m_hasFixedCodes = build(fixedLengths());
        end = coded(bits, room, longest);
    } else if (type == 2) {
        end = readCodes(bits) ? coded(bits, room, longest) : bits.isOver() ? Cut : Bad;
    }
    // Last is given only for a block that ended properly. Type 3 does not exist and stays Bad.
    return end == Next && last ? Last : end;
}

// The template is defined in this file, so another symbol type needs its own line here.
template BlockInflater::End BlockInflater::block(InflateBits&, InflateRoom<char>&, size_t);
template BlockInflater::End BlockInflater::block(InflateBits&, InflateRoom<uint16_t>&, size_t);
