/*
 * Packs a piece of data into blocks of Huffman-coded bytes and matches. The piece is taken in
 * stretches: matches are searched, the cheapest way through them is chosen by the current code
 * prices, and the result becomes items. Items and their counts gather until a block of their own
 * would be cheaper for the new stretch, or until the block is full; then the block is written with
 * its code tables. The counts of the current block set the prices for the next stretch, so the
 * order of these steps matters.
 */
#include "engine/formats/lzh/encoder.h"

#include <algorithm>
#include <bit>

#include "engine/codecs/code_lengths.h"
#include "engine/codecs/code_prices.h"

namespace {

constexpr size_t stretchSize = 16 * 1024;
// A block begins with its number of items in 16 bits.
constexpr size_t mostItems = 65535;
// m_matches has room for this many at each place of a stretch, so the finder must not deliver
// more.
constexpr size_t mostMatches = 50;  // of one place
constexpr unsigned longMatch = 96;  // taken without a look at what could follow inside
// Added to a length it gives the symbol: 3 bytes become 256, the first one behind the characters.
constexpr uint32_t matchCode = 253;
constexpr double headerBits = 450;  // of a block, more or less

}  // namespace

void LzhEncoder::Counts::add(const Counts& other) {
    for (size_t i = 0; i < characters.size(); ++i) characters[i] += other.characters[i];
    for (size_t i = 0; i < positions.size(); ++i) positions[i] += other.positions[i];
}

double LzhEncoder::Counts::bits() const {
    return CodedBits(characters) + CodedBits(positions) + headerBits;
}

void LzhEncoder::Prices::follow(const Counts& counts) {
    SetCodePrices(counts.characters, characters);
    SetCodePrices(counts.positions, positions);
    // A position code i above 1 is followed by i - 1 plain bits, and a bit costs 16 in these
    // prices. Code 7 thus costs 96 more than the code itself.
    for (size_t i = 2; i < positions.size(); ++i) positions[i] = static_cast<uint16_t>(positions[i] + 16 * (i - 1));
}

LzhEncoder::LzhEncoder(unsigned dictionaryBits)
    : m_dictionaryBits(dictionaryBits),
      m_finder(dictionaryBits),
      m_matches(stretchSize * mostMatches),
      m_matchEnds(stretchSize),
      m_steps(stretchSize + 1) {}

void LzhEncoder::pack(std::string_view before, std::string_view piece, LzhBitString& out) {
    // Keeps just the last bytes that a match can reach, with 13 bits the last 8192.
    before.remove_prefix(before.size() - std::min<size_t>(before.size(), size_t{1} << m_dictionaryBits));
    m_data.resize(before.size() + piece.size() + 8);
    std::copy(before.begin(), before.end(), m_data.begin());
    std::copy(piece.begin(), piece.end(), m_data.begin() + static_cast<ptrdiff_t>(before.size()));
    const size_t end = before.size() + piece.size();
    m_finder.start(m_data.data(), end);
    // The earlier bytes are made known to the finder but not packed, so that matches in the piece
    // can begin in them.
    for (size_t at = 0; at < before.size(); ++at) m_finder.skip(static_cast<int32_t>(at));
    m_knowsPrices = false;
    for (size_t at = before.size(); at < end; at += stretchSize) packStretch(at, std::min(stretchSize, end - at), out);
    // What is left goes out now, so no block reaches into the next piece.
    sendBlock(out);
}

// The matches of all places stand in one row. Those of place i end at m_matchEnds[i] and begin
// where those of the place before end.
void LzhEncoder::findMatches(size_t at, size_t length) {
    Match<uint16_t>* next = m_matches.data();
    for (size_t i = 0; i < length; ++i) {
        Match<uint16_t>* const first = next;
        next = m_finder.find(static_cast<int32_t>(at + i), next);
        m_matchEnds[i] = static_cast<uint32_t>(next - m_matches.data());
        if (next == first || next[-1].length < longMatch) continue;
        // Places inside a long match get an empty list, but the finder still learns them for later
        // matches. A match of 200 at place 10 covers places 11 to 209, and the search goes on at
        // 210.
        for (size_t inside = std::min<size_t>(next[-1].length, length - i) - 1; inside; --inside) {
            m_finder.skip(static_cast<int32_t>(at + ++i));
            m_matchEnds[i] = m_matchEnds[i - 1];
        }
    }
}

// The cheapest way from the beginning of the stretch to its end.
void LzhEncoder::choose(size_t at, size_t length) {
    const uint8_t* const bytes = m_data.data() + at;
    // UINT32_MAX means not reached yet. A step holds the lowest price found for its place, and the
    // length and distance of the last item on the way there.
    for (size_t i = 1; i <= length; ++i) m_steps[i].price = UINT32_MAX;
    m_steps[0].price = 0;
    for (size_t i = 0; i < length;) {
        const uint32_t here = m_steps[i].price;
        const Match<uint16_t>* match = m_matches.data() + (i ? m_matchEnds[i - 1] : 0);
        const Match<uint16_t>* const last = m_matches.data() + m_matchEnds[i];
        const size_t left = length - i;
        const auto reach = [&](size_t size, const Match<uint16_t>& by, uint32_t cost) {
            Step& step = m_steps[i + size];
            if (cost < step.price) step = {cost, static_cast<uint16_t>(size), by.distance};
        };
        const auto priceOf = [&](const Match<uint16_t>& by) {
            return here + m_prices.positions[std::bit_width(by.distance)];
        };
        if (match != last && last[-1].length >= longMatch) {
            const size_t size = std::min<size_t>(last[-1].length, left);
            // Close to the end of the stretch a long match may be cut too short to be one; the
            // bytes are then priced singly below.
            if (size >= MatchFinder<uint16_t>::Shortest) {
                reach(size, last[-1], priceOf(last[-1]) + m_prices.characters[size + matchCode]);
                i += size;
                continue;
            }
        }
        // Length 1 stands for a plain byte, and collect() tells it from a match by that.
        reach(1, {1, 0}, here + m_prices.characters[bytes[i]]);
        // `size` is not set back between matches, so a later one serves just the lengths that the
        // earlier ones did not reach: with matches of 5 and 9 bytes, the second is tried for 6 to
        // 9. This counts on lengths that rise along the list.
        for (size_t size = MatchFinder<uint16_t>::Shortest; match != last; ++match) {
            const uint32_t base = priceOf(*match);
            for (const size_t most = std::min<size_t>(match->length, left); size <= most; ++size)
                reach(size, *match, base + m_prices.characters[size + matchCode]);
        }
        ++i;
    }
}

// Writes the way down as items.
LzhEncoder::Counts LzhEncoder::collect(size_t at, size_t length) {
    Counts found;
    m_newItems.clear();
    // The steps know where they came from, not where they lead, so the way is followed from the
    // end and turned round afterwards.
    for (size_t i = length; i > 0; i -= m_steps[i].length) {
        const Step& step = m_steps[i];
        if (step.length == 1) {
            m_newItems.push_back(m_data[at + i - 1]);
        } else {
            // Symbol above, distance in the low 16 bits. As the symbol is at least 256, a match
            // can't be mistaken for a byte, which is below 256.
            m_newItems.push_back((step.length + matchCode) << 16 | step.distance);
            ++found.positions[std::bit_width(step.distance)];
        }
        const uint32_t item = m_newItems.back();
        ++found.characters[item < 256 ? item : item >> 16];
    }
    std::reverse(m_newItems.begin(), m_newItems.end());
    return found;
}

void LzhEncoder::packStretch(size_t at, size_t length, LzhBitString& out) {
    findMatches(at, length);
    if (!m_knowsPrices) {  // a first guess: bytes as often as they occur, all matches alike
        Counts guess;
        for (size_t i = 0; i < length; ++i) ++guess.characters[m_data[at + i]];
        // For a full stretch of 16384 bytes this gives 4096 for symbol 256, 2048 for 257 and 1365
        // for 258, so shorter matches start out cheaper.
        for (size_t i = 256; i < guess.characters.size(); ++i)
            guess.characters[i] = static_cast<uint32_t>(length / (4 + 4 * (i - 256)));
        guess.positions.fill(1);
        m_prices.follow(guess);
        choose(at, length);
        // The first choice serves just to get better prices; the one below, over the same matches,
        // is what gets packed.
        m_prices.follow(collect(at, length));
        m_knowsPrices = true;
    }
    choose(at, length);
    const Counts found = collect(at, length);
    Counts together = m_counts;
    together.add(found);
    const bool isFull = m_items.size() + m_newItems.size() > mostItems;
    // Two blocks pay for two headers, which bits() includes, so a split happens when the separate
    // codes save more than that.
    if (!m_items.empty() && (isFull || m_counts.bits() + found.bits() < together.bits())) {
        sendBlock(out);
        // sendBlock() has emptied the counts, so the new block starts with this stretch alone.
        together = found;
    }
    m_items.insert(m_items.end(), m_newItems.begin(), m_newItems.end());
    m_counts = together;
    m_prices.follow(m_counts);
}

// A length up to 6 takes three bits, a longer one a row of ones. In the list of the lengths' own lengths the zeros
// behind the third are counted.
void LzhEncoder::sendLengths(std::span<const uint8_t> lengths, unsigned countBits, bool special,
                             LzhBitString& out) const {
    size_t count = lengths.size();
    while (count > 0 && lengths[count - 1] == 0) --count;
    out.put(countBits, count);
    for (size_t i = 0; i < count;) {
        const unsigned length = lengths[i++];
        // Length 7 is written as 1110 and length 8 as 11110.
        if (length <= 6)
            out.put(3, length);
        else
            out.put(length - 3, (1u << (length - 3)) - 2);
        if (!special || i != 3) continue;
        while (i < 6 && lengths[i] == 0) ++i;
        // Two bits are enough, as the loop above stops at the sixth length and so skips three at
        // most.
        out.put(2, i - 3);
    }
}

namespace {

// How the lengths of the character codes are written: zeros in runs, others as they are, two higher.
template <typename Put>
void eachLengthCode(std::span<const uint8_t> lengths, Put put) {
    for (size_t i = 0; i < lengths.size();) {
        if (lengths[i]) {
            put(lengths[i++] + 2u, 0u, size_t{0});
            continue;
        }
        size_t run = 0;
        while (i < lengths.size() && lengths[i] == 0) ++i, ++run;
        // Code 1 covers runs of 3 to 18 and code 2 starts at 20, so a run of 19 is sent as a
        // single zero and a run of 18.
        if (run == 19) {
            put(0u, 0u, size_t{0});
            --run;
        }
        if (run <= 2) {
            while (run--) put(0u, 0u, size_t{0});
        } else if (run <= 18) {
            put(1u, 4u, run - 3);
        } else {
            put(2u, 9u, run - 20);
        }
    }
}

}  // namespace

// Needs at least one length that is not 0, or cutting off the zeros at the end would run past the
// beginning. sendBlock() comes here just with more than one symbol in use.
void LzhEncoder::sendCharacterLengths(std::span<const uint8_t> lengths, LzhBitString& out) const {
    while (lengths.back() == 0) lengths = lengths.first(lengths.size() - 1);
    std::array<uint32_t, LzhLengthCodes> counts{};
    eachLengthCode(lengths, [&](unsigned code, unsigned, size_t) { ++counts[code]; });
    std::array<uint8_t, LzhLengthCodes> codeLengths;
    std::array<uint16_t, LzhLengthCodes> codes{};
    if (MakeCodeLengths(counts, codeLengths) > 1) {
        sendLengths(codeLengths, 5, true, out);
        MakeCodes(codeLengths, codes);
    } else {
        const auto only = std::find_if(counts.begin(), counts.end(), [](uint32_t count) { return count > 0; });
        // A count of 0 says that no list follows, but the number of the one code in use.
        out.put(5, 0);
        out.put(5, static_cast<uint64_t>(only - counts.begin()));
    }
    out.put(9, lengths.size());
    eachLengthCode(lengths, [&](unsigned code, unsigned bits, size_t value) {
        out.put(codeLengths[code], codes[code]);
        out.put(bits, value);
    });
}

void LzhEncoder::sendBlock(LzhBitString& out) {
    if (m_items.empty()) return;
    out.put(16, m_items.size());
    std::array<uint8_t, LzhCharacters> lengths;
    std::array<uint16_t, LzhCharacters> codes{};
    if (MakeCodeLengths(m_counts.characters, lengths) > 1) {
        sendCharacterLengths(lengths, out);
        MakeCodes(lengths, codes);
    } else {  // one symbol, which takes no bits
        // The list of length codes is left empty in the same way, then the 9-bit count of
        // characters is 0 and the symbol follows. As the items share one symbol, the first item
        // tells it.
        out.put(5, 0);
        out.put(5, 0);
        out.put(9, 0);
        out.put(9, m_items[0] < 256 ? m_items[0] : m_items[0] >> 16);
    }
    const unsigned countBits = LzhPositionCountBits(m_dictionaryBits);
    std::array<uint8_t, positionCodes> positionLengths;
    std::array<uint16_t, positionCodes> positions{};
    if (MakeCodeLengths(m_counts.positions, positionLengths) > 1) {
        sendLengths(positionLengths, countBits, false, out);
        MakeCodes(positionLengths, positions);
    } else {
        const auto only = std::find_if(m_counts.positions.begin(), m_counts.positions.end(),
                                       [](uint32_t count) { return count > 0; });
        out.put(countBits, 0);
        // A block without matches still needs this field, and gets 0.
        out.put(countBits,
                only == m_counts.positions.end() ? 0 : static_cast<uint64_t>(only - m_counts.positions.begin()));
    }
    for (const uint32_t item : m_items) {
        const uint32_t code = item < 256 ? item : item >> 16;
        out.put(lengths[code], codes[code]);
        if (item < 256) continue;
        const uint32_t distance = item & 0xFFFF;
        // The code gives the width of the distance, so its top bit need not be sent: 100 has width
        // 7, and six bits with the value 36 follow. Distances 0 and 1 need no further bits.
        const unsigned width = static_cast<unsigned>(std::bit_width(distance)), rest = width > 1 ? width - 1 : 0;
        out.put(positionLengths[width] + rest, uint64_t{positions[width]} << rest | (distance & ((1u << rest) - 1)));
    }
    m_items.clear();
    m_counts = {};
}
