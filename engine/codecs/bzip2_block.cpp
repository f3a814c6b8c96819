/*
 * Decodes one bzip2 block from any bit on, in stages that share the decoder's buffers. The header
 * gives the byte values in use, the choice of a code for each group and the codes; with these the
 * symbols become the sorted block and a count of each byte. From both, unsort() links the places
 * and follows them from the origin to get the text back. Bzip2Runs then expands the runs piece by
 * piece as its caller reads. Reading behind the end gives zeros, so errors and missing data are
 * told apart only afterwards, by the position.
 */
#include "engine/codecs/bzip2_block.h"

#include <algorithm>
#include <cstring>
#include <numeric>

extern "C" const int BZ2_rNums[512];  // of libbz2: the distances between the bytes that early versions changed

namespace {

constexpr unsigned longestCode = 20;

uint64_t wordAt(std::string_view bytes, uint64_t at) {
    uint64_t word = 0;
    if (at + sizeof word <= bytes.size())
        memcpy(&word, bytes.data() + at, sizeof word);
    else if (at < bytes.size())
        memcpy(&word, bytes.data() + at, bytes.size() - at);
    // Swapped so that the first byte is the highest, as bits count from there; bytes behind the
    // end stay zero.
    return __builtin_bswap64(word);
}

void unrandomise(std::string& text) {
    // Each number is the distance from the last change, counted at first from two before the text:
    // a first number of 10 changes byte 8.
    for (size_t at = 0, turn = 0; (at += static_cast<size_t>(BZ2_rNums[turn++ % 512])) - 2 < text.size();)
        text[at - 2] ^= 1;
}

}  // namespace

uint64_t Bzip2BitsAt(std::string_view bytes, uint64_t bit, unsigned count) {
    // The left shift drops the bits before the wanted ones, the right one those behind. `count`
    // must not be 0, as a shift by 64 is undefined.
    return wordAt(bytes, bit / 8) << bit % 8 >> (64 - count);
}

size_t Bzip2Runs::read(char* buffer, size_t room) {
    size_t done = 0;
    while (done < room) {
        // Repeats come first, for some may be left when the text is used up. "aaaa", a byte of 3
        // and "b" give seven a's and a b, over as many calls as the room demands.
        if (m_repeats) {
            const size_t part = std::min(m_repeats, room - done);
            memset(buffer + done, m_last, part);
            m_repeats -= part;
            done += part;
        } else if (m_at == m_text.size()) {
            break;
        } else if (m_equal == 4) {
            m_repeats = static_cast<uint8_t>(m_text[m_at++]);
            m_equal = 0;
        } else {
            const char* const from = m_text.data() + m_at;
            const size_t most = std::min(m_text.size() - m_at, room - done);
            size_t part = 0;
            unsigned same = m_equal;
            char before = m_last;
            for (; part < most && same < 4; ++part) {
                // The mask is all ones for an equal byte and zero otherwise, so 2 becomes 3 or
                // falls back to 1. After a count `same` is 0, and the next byte starts a new run
                // even if it equals the last.
                same = (same & -unsigned{from[part] == before}) + 1;
                buffer[done + part] = before = from[part];
            }
            m_equal = same;
            m_last = before;
            m_at += part;
            done += part;
        }
    }
    return done;
}

class Bzip2BlockDecoder::Bits {
public:
    Bits(std::string_view bytes, uint64_t bit) : bytes(bytes), position(bit) {}
    uint64_t peek() const { return wordAt(bytes, position / 8) << position % 8; }  // 57 bits or more, at the top
    uint32_t take(unsigned count) {
        const auto value = static_cast<uint32_t>(peek() >> (64 - count));
        position += count;
        return value;
    }
    bool isOver() const { return position > bytes.size() * 8; }

    std::string_view bytes;
    uint64_t position;
};

class Bzip2BlockDecoder::Code {
public:
    // Above every real symbol, the highest of which is 257, so readSorted() takes it for an error
    // and not for the block's end.
    static constexpr unsigned noSymbol = 0x3FF;

    bool read(Bits& bits, unsigned symbols) {
        std::array<uint8_t, Bzip2MostSymbols> lengths;
        unsigned length = bits.take(5);
        for (unsigned symbol = 0; symbol < symbols; ++symbol) {
            // The length carries over from symbol to symbol. From 5, the bits 1 0 0 give 6 and
            // stop there; a step out of 1 to 20 ends the loop and fails below.
            while (length >= 1 && length <= longestCode && bits.take(1))
                length = bits.take(1) ? length - 1 : length + 1;
            if (length < 1 || length > longestCode) return false;
            lengths[symbol] = static_cast<uint8_t>(length);
        }
        build(lengths.data(), symbols);
        return true;
    }

    // The symbol, above the five bits of its code's length.
    unsigned find(uint64_t bits) const {
        // Entries hold a length of at least 1, so zero means that no code of up to 10 bits
        // matches.
        if (const unsigned entry = m_table[bits >> (64 - tableBits)]) return entry;
        for (unsigned length = tableBits + 1; length <= longestCode; ++length) {
            // Codes of one length are consecutive numbers. A value below the first one wraps round
            // to a huge place and fails the comparison too.
            const uint64_t place = (bits >> (64 - length)) - m_firstCodes[length];
            if (place < m_starts[length + 1] - m_starts[length])
                return unsigned{m_order[m_starts[length] + place]} << 5 | length;
        }
        return noSymbol << 5;
    }

private:
    static constexpr unsigned tableBits = 10;

    // A table that no group uses may be nonsense, so codes that do not fit are only left out.
    void build(const uint8_t* lengths, unsigned symbols) {
        m_table.fill(0);
        uint32_t code = 0, used = 0;
        // Codes are given out by length, then by symbol: lengths 1, 2, 2 give 0, 10 and 11. The
        // next code would be 100, which no longer fits in 2 bits, and `code >> length` shows that.
        for (unsigned length = 1; length <= longestCode; ++length, code <<= 1) {
            m_firstCodes[length] = code;
            m_starts[length] = used;
            for (unsigned symbol = 0; symbol < symbols; ++symbol) {
                if (lengths[symbol] != length || code >> length) continue;
                m_order[used++] = static_cast<uint16_t>(symbol);
                // A short code fills all entries that begin with it: 10 takes the 256 from 512 on.
                if (length <= tableBits)
                    std::fill_n(&m_table[code << (tableBits - length)], 1 << (tableBits - length),
                                symbol << 5 | length);
                ++code;
            }
        }
        // find() takes the number of codes of a length from the next start, so the longest length
        // needs one behind it.
        m_starts[longestCode + 1] = used;
    }

    std::array<uint16_t, 1 << tableBits> m_table;
    std::array<uint32_t, longestCode + 2> m_firstCodes, m_starts;  // by length; `starts` in `order`
    std::array<uint16_t, Bzip2MostSymbols> m_order;
};

Bzip2Block Bzip2BlockDecoder::decode(std::string_view bytes, uint64_t bit) {
    Bits bits(bytes, bit + Bzip2MarkBits);
    Bzip2Block block;
    block.crc = bits.take(32);
    const bool isRandomised = bits.take(1);
    const uint32_t origin = bits.take(24);
    const bool isRead = readSymbols(bits);
    // Zeros from behind the end can make any step fail, so this is asked before the block counts
    // as bad.
    if (bits.isOver()) block.state = Bzip2Block::Cut;
    // `m_length` is set only if the symbols were reached, so `isRead` has to be tested before it.
    // An empty block fails here as well, since no origin is below 0.
    if (bits.isOver() || !isRead || origin >= m_length) return block;
    std::string text = unsort(origin);
    if (isRandomised) unrandomise(text);
    return {Bzip2Block::Good, bits.position, block.crc, Bzip2Runs(std::move(text))};
}

bool Bzip2BlockDecoder::readSymbols(Bits& bits) {
    unsigned values = 0;
    m_recent.fill(0);
    const uint32_t rows = bits.take(16);
    for (unsigned row = 0; row < 16; ++row) {
        const uint32_t used = rows << row & 0x8000 ? bits.take(16) : 0;
        for (unsigned column = 0; column < 16; ++column) {
            // Values enter in rising order, which is the list's state at the start of the symbols.
            // 'a', which is 97, is column 1 of row 6.
            if (used << column & 0x8000) m_recent[values++] = static_cast<uint8_t>(row * 16 + column);
        }
    }
    const unsigned codeCount = bits.take(3);
    std::vector<uint8_t> choices(bits.take(15));  // the code for each group of symbols
    if (values == 0 || codeCount < Bzip2FewestCodes || codeCount > Bzip2MostCodes) return false;
    uint8_t lastChoices[8] = {0, 1, 2, 3, 4, 5};
    for (uint8_t& choice : choices) {
        unsigned place = 0;
        while (bits.take(1)) {
            if (++place == codeCount) return false;
        }
        choice = lastChoices[place];
        // Moves the choice to the front: place 2 in 0, 1, 2 chooses 2 and leaves 2, 0, 1.
        std::rotate(lastChoices, lastChoices + place, lastChoices + place + 1);
    }
    std::vector<Code> codes(codeCount);
    for (Code& code : codes) {
        // Two digits, one symbol for each place but the first, which only runs can name, and the
        // end: `values` + 2 symbols less one would be too few, as place p is symbol p + 1 and the
        // end is `values` + 1.
        if (!code.read(bits, values + 2)) return false;
    }
    return readSorted(bits, codes, choices, values);
}

// Symbols 0 and 1 are the digits of how often the last byte repeats; the others are places in the list of recent bytes,
// and the highest one ends the block.
bool Bzip2BlockDecoder::readSorted(Bits& outer, const std::vector<Code>& codes, const std::vector<uint8_t>& choices,
                                   unsigned values) {
    Bits bits = outer;
    uint8_t* const out = m_sorted.get();
    size_t filled = 0, run = 0, digit = 1;
    m_counts.fill(0);
    // Bits are read through a local copy, so every return has to go through here to hand back the
    // position and the length.
    const auto end = [&](bool isGood) {
        outer = bits;
        m_length = filled;
        return isGood;
    };
    for (const uint8_t choice : choices) {
        const Code& code = codes[choice];
        if (bits.isOver()) break;
        for (unsigned left = Bzip2SymbolsPerChoice; left; --left) {
            const unsigned entry = code.find(bits.peek()), symbol = entry >> 5;
            bits.position += entry & 31;
            if (symbol < 2) {
                // Digits count 1 or 2 times a power of two, the lowest first: symbols 1, 0 give 2
                // + 2 = 4. Checking the run at each digit also keeps `digit` from overflowing.
                run += digit << symbol;
                digit <<= 1;
                if (run > Bzip2LongestBlock - filled) return end(false);
                continue;
            }
            // Short runs, even empty ones, are written at a fixed size. What is too much gets
            // overwritten later or falls into the slack behind the longest block.
            memset(out + filled, m_recent[0], slack);
            if (run > slack) memset(out + filled, m_recent[0], run);
            m_counts[m_recent[0]] += static_cast<uint32_t>(run);
            filled += run;
            run = 0;
            digit = 1;
            // Tested before the block's size, since a full block must still be able to end.
            if (symbol > values) return end(symbol == values + 1);
            if (filled == Bzip2LongestBlock) return end(false);
            ++m_counts[out[filled++] = Bzip2MoveToFront(m_recent.data(), symbol - 1)];
        }
    }
    return end(false);
}

// Each place of the sorted block links to the one that follows it in the text. Following one chain waits for memory at
// every step, so it is cut at some hundred places, and several lanes follow the parts at the same time.
std::string Bzip2BlockDecoder::unsort(uint32_t origin) {
    constexpr uint32_t beginsPart = 1u << 31, partStep = 2048;
    if (m_links.size() < m_length) m_links.resize(m_length);
    uint32_t* const link = m_links.data();
    std::array<uint32_t, 256> next;
    std::exclusive_scan(m_counts.begin(), m_counts.end(), next.begin(), 0u);
    const uint8_t* const bytes = m_sorted.get();
    for (uint32_t place = 0, all = static_cast<uint32_t>(m_length); place < all; ++place)
        link[next[bytes[place]]++] = place << 8 | bytes[place];

    struct Part {
        const char *begin, *end;
        uint32_t following;
    };
    // Makes the origin itself the start of a part: 5000 gives 904, and 904 + 2 * 2048 is 5000, so
    // the text begins with part 2.
    const uint32_t firstStart = origin % partStep;
    std::vector<Part> parts((m_length - firstStart + partStep - 1) / partStep);
    for (size_t part = 0; part < parts.size(); ++part) link[firstStart + part * partStep] |= beginsPart;

    struct Lane {
        char* out;
        uint32_t entry, part;
    };
    std::array<Lane, lanes> busy;
    size_t active = 0;
    uint32_t begun = 0;
    const auto begin = [&](char* out) {
        parts[begun].begin = out;
        const uint32_t part = begun++;
        // The flag must go, or it would end up in the place taken from this entry.
        return Lane{out, link[firstStart + part * partStep] & ~beginsPart, part};
    };
    for (; active < lanes && begun < parts.size(); ++active)
        busy[active] = begin(m_laneTexts.get() + active * Bzip2LongestBlock);
    while (active) {
        for (size_t i = 0; i < active; ++i) {
            Lane& lane = busy[i];
            const uint32_t place = lane.entry >> 8, entry = link[place];
            *lane.out++ = static_cast<char>(lane.entry);
            lane.entry = entry;
            __builtin_prefetch(link + ((entry & ~beginsPart) >> 8));
            if (!(entry & beginsPart)) continue;
            parts[lane.part].end = lane.out;
            parts[lane.part].following = place / partStep;
            // The next part goes right behind the last one in the same lane's text. Parts never
            // share a place, so even one lane cannot need more than a block's length. Without
            // parts left, the last active lane moves here and goes on in the next round.
            lane = begun < parts.size() ? begin(lane.out) : busy[--active];
        }
    }
    // A text that repeats itself has a shorter chain, which is followed more than once.
    std::string text;
    text.reserve(m_length);
    // Each part has at least one byte, so this ends.
    for (const Part* part = &parts[origin / partStep]; text.size() < m_length; part = &parts[part->following])
        text.append(part->begin,
                    std::min<size_t>(static_cast<size_t>(part->end - part->begin), m_length - text.size()));
    return text;
}
