/*
 * Packs a piece of data into LZX frames by pricing the ways through each frame and taking the
 * cheapest. For each frame, packFrame has findMatches list the matches, choose find the way and
 * collect turn it into items, which join the open block or start a new one. The prices follow the
 * counts of the open block, so each frame's choice depends on the frames before it. Items wait in
 * m_items until the block's code lengths are known, then sendItems writes them through Bits, which
 * cuts the stream at frame ends. A block may therefore run over several packed texts.
 */
#include "engine/formats/cab/lzx_encoder.h"

#include <algorithm>
#include <bit>

#include "engine/codecs/code_lengths.h"
#include "engine/codecs/code_prices.h"

namespace {

constexpr size_t frameSize = 32768;  // no match crosses its end, and the packed data begins on a whole word
constexpr size_t mostMatches = 50;   // of one place
constexpr unsigned longMatch = 96;   // taken without a look at what could follow inside
constexpr size_t shortest = 2, shortLengths = 7;
constexpr size_t lengthCodes = 20;
constexpr double headerBits = 900;  // of a block, more or less

// Agrees with placeOf: a window of 15 bits has 30 slots and one of 19 has 38. Beyond that the
// slots stop growing, so 20 bits need 42 and 21 bits need 50.
constexpr size_t slotsOf(unsigned windowBits) {
    return windowBits < 20 ? 2 * windowBits : windowBits == 20 ? 42 : 50;
}

// Decoders want complete codes, so there are always two symbols.
template <size_t Size>
void makeLengths(std::array<uint32_t, Size> counts, std::span<uint8_t> lengths) {
    const auto used = std::count_if(counts.begin(), counts.end(), [](uint32_t count) { return count > 0; });
    // A lone symbol gets a partner: symbol 1 if it is symbol 0 itself, otherwise symbol 0. Counts
    // that are all zero stay as they are, as for the long lengths of a block without long matches.
    if (used == 1) ++counts[counts[0] ? 1 : 0];
    MakeCodeLengths(counts, lengths);
}

}  // namespace

// Words of 16 bits, filled from above.
class LzxEncoder::Bits {
public:
    // The value must not have more than `count` bits, as it is joined by OR. Fewer than 16 bits
    // are left waiting between calls; older bits stay above them in the buffer and are cut off by
    // the cast to 16 bits.
    void put(unsigned count, uint32_t value) {
        m_buffer = m_buffer << count | value;
        m_filled += count;
        while (m_filled >= 16) {
            m_filled -= 16;
            const auto word = static_cast<uint16_t>(m_buffer >> m_filled);
            // The low byte goes first: the word 0x1234 becomes 0x34, 0x12.
            m_bytes += static_cast<char>(word);
            m_bytes += static_cast<char>(word >> 8);
        }
    }
    // What stands for so many bytes is written.
    void pass(size_t size) {
        m_inFrame += size;
        // The test for equality is enough because no item crosses the end of a frame. Crossing it
        // would leave the frame open for good.
        if (m_inFrame == frameSize) endFrame();
    }
    // Fills the last word with zero bits. Without any bytes passed since the last frame nothing is
    // added, so pack can call this at its end even when the data ended exactly with a frame.
    void endFrame() {
        if (m_filled) put(16 - m_filled, 0);
        if (m_inFrame) frames.push_back(std::move(m_bytes));
        m_bytes.clear();
        m_inFrame = 0;
    }
    std::vector<std::string> frames;

private:
    size_t m_inFrame = 0;
    std::string m_bytes;
    uint64_t m_buffer = 0;
    unsigned m_filled = 0;
};

void LzxEncoder::Counts::add(const Counts& other) {
    for (size_t i = 0; i < codes.size(); ++i) codes[i] += other.codes[i];
    for (size_t i = 0; i < longs.size(); ++i) longs[i] += other.longs[i];
}

// An estimate for packFrame, which weighs one block against two. The fixed part for the header
// makes a split pay only when it saves more than that.
double LzxEncoder::Counts::bits() const {
    return CodedBits(codes) + CodedBits(longs) + headerBits;
}

void LzxEncoder::Prices::follow(const Counts& counts) {
    SetCodePrices(counts.codes, codes);
    SetCodePrices(counts.longs, longs);
}

// The reach keeps distance + 2, the number placeOf splits up, below the window size. With 15 bits
// the longest distance is 32765. The steps need one more entry than the frame has bytes, for the
// place behind the last one.
LzxEncoder::LzxEncoder(unsigned windowBits)
    : windowBits(windowBits),
      m_usedCodes(256 + 8 * slotsOf(windowBits)),
      m_longestReach((1u << windowBits) - 3),
      m_finder(windowBits),
      m_matches(frameSize * mostMatches),
      m_matchEnds(frameSize),
      m_steps(frameSize + 1) {}

// One of the last three distances takes no further bits.
LzxEncoder::Place LzxEncoder::placeOf(uint32_t distance, Recent& recent) {
    // A repeated distance moves to the front by changing places with the first, and its slot is
    // the index where it was found. `recent` is changed in either case, so callers that only want
    // a price must pass a copy.
    const auto same = std::find(recent.begin(), recent.end(), distance);
    if (same != recent.end()) {
        std::swap(recent[0], *same);
        return {static_cast<unsigned>(same - recent.begin())};
    }
    recent = {distance, recent[0], recent[1]};
    constexpr uint32_t evenSlots = 1 << 18;  // from here on they do not grow any more
    // The first slots belong to the repeated distances, hence the 2. Distance 100 gives place 102,
    // so width 6 and 5 further bits; the slot is 12 + 1 = 13, which begins at 96, and the rest is
    // 6.
    const uint32_t place = distance + 2;
    const unsigned width = static_cast<unsigned>(std::bit_width(place)) - 1;
    const unsigned bits = place < evenSlots ? width - 1 : 17;
    const unsigned slot = place < evenSlots ? 2 * width + (place >> (width - 1) & 1) : 34 + (place >> 17);
    return {slot, place & ((1u << bits) - 1), static_cast<uint8_t>(bits)};
}

LzxEncoder::Item LzxEncoder::itemOf(size_t length, uint32_t distance, Recent& recent) {
    const Place place = placeOf(distance, recent);
    const size_t beyond = length - shortest;
    Item item;
    // Length 10 is 8 beyond the shortest: the code holds 7, its highest value, and longCode the
    // remaining 1. Length 9 also needs a longCode, which is 0. The longest length that fits is
    // 257, with longCode 248.
    item.code = static_cast<uint16_t>(256 + 8 * place.slot + std::min(beyond, shortLengths));
    if (beyond >= shortLengths) item.longCode = static_cast<uint16_t>(beyond - shortLengths);
    item.rest = place.rest;
    item.restBits = place.restBits;
    item.size = static_cast<uint16_t>(length);
    return item;
}

// Fills one flat list: the matches of place i run from the end of place i - 1 to m_matchEnds[i].
// The finder's distances are one less than the real ones, so `>=` drops those beyond the reach.
void LzxEncoder::findMatches(size_t at, size_t length) {
    Match<uint32_t>* next = m_matches.data();
    for (size_t i = 0; i < length; ++i) {
        Match<uint32_t>* const first = next;
        next = m_finder.find(static_cast<int32_t>(at + i), next);
        while (next != first && next[-1].distance >= m_longestReach) --next;
        m_matchEnds[i] = static_cast<uint32_t>(next - m_matches.data());
        if (next == first || next[-1].length < longMatch) continue;
        // Places inside a long match get empty lists, but the finder still has to see them for
        // later matches. A match of 100 at place 10 leaves 11 to 109 empty, and the search goes on
        // at 110. choose jumps the same way and so does not look for matches there.
        for (size_t inside = std::min<size_t>(next[-1].length, length - i) - 1; inside; --inside) {
            m_finder.skip(static_cast<int32_t>(at + ++i));
            m_matchEnds[i] = m_matchEnds[i - 1];
        }
    }
}

// The cheapest way from the beginning of the frame to its end.
void LzxEncoder::choose(size_t at, size_t length) {
    const uint8_t* const bytes = m_data.data() + at;
    for (size_t i = 1; i <= length; ++i) m_steps[i].price = UINT32_MAX;
    m_steps[0] = {0, 0, 0, m_recent};
    for (size_t i = 0; i < length;) {
        Step& here = m_steps[i];
        // The recent distances depend on the way taken, so they are worked out only now that the
        // cheapest step to this place is settled. The place it came from was visited and has its
        // own ready.
        if (here.length > 0) here.recent = m_steps[i - here.length].recent;
        if (here.length > 1) placeOf(here.distance, here.recent);
        const size_t left = length - i;
        const auto reach = [&](size_t size, uint32_t distance, uint32_t cost) {
            Step& step = m_steps[i + size];
            if (cost >= step.price) return;
            step.price = cost;
            step.length = static_cast<uint16_t>(size);
            step.distance = distance;
        };
        const auto reachAll = [&](size_t from, size_t to, uint32_t distance) {
            Recent after = here.recent;
            const Place place = placeOf(distance, after);
            // Prices are sixteenths of a bit, so 5 further bits add 80.
            const uint32_t base = here.price + 16u * place.restBits;
            const uint16_t* const codes = m_prices.codes.data() + 256 + 8 * place.slot;
            for (size_t size = from; size <= to; ++size) {
                const size_t beyond = size - shortest;
                const uint32_t length =
                    beyond < shortLengths ? codes[beyond] : codes[shortLengths] + m_prices.longs[beyond - shortLengths];
                reach(size, distance, base + length);
            }
        };
        const Match<uint32_t>* match = m_matches.data() + (i ? m_matchEnds[i - 1] : 0);
        const Match<uint32_t>* const last = m_matches.data() + m_matchEnds[i];
        if (match != last && last[-1].length >= longMatch && left >= shortest) {
            const size_t size = std::min<size_t>(last[-1].length, left);
            // The only step offered from here, so the end of the match is certain to be reached.
            // Places jumped over may have a price but are never a starting point.
            reachAll(size, size, last[-1].distance + 1);
            i += size;
            continue;
        }
        reach(1, 0, here.price + m_prices.codes[bytes[i]]);
        for (const uint32_t distance : here.recent) {
            // Skips distances not known and those that would reach before the beginning of the
            // piece.
            if (distance == 0 || distance > at + i) continue;
            const size_t most = std::min<size_t>(left, MatchFinder<uint32_t>::Longest);
            const auto same = std::mismatch(bytes + i, bytes + i + most, bytes + i - distance).first;
            // With fewer than two equal bytes the loop in reachAll does not run.
            reachAll(shortest, static_cast<size_t>(same - bytes) - i, distance);
        }
        for (size_t size = MatchFinder<uint32_t>::Shortest; match != last; ++match) {
            const size_t most = std::min<size_t>(match->length, left);
            reachAll(size, most, match->distance + 1);
            // Each match prices only the lengths that the ones before it could not give. After one
            // of up to 5 bytes, one of up to 9 is tried for 6 to 9.
            size = std::max(size, most + 1);
        }
        ++i;
    }
}

// Writes the way down as items.
LzxEncoder::Counts LzxEncoder::collect(size_t at, size_t length, std::vector<Item>& found) {
    // Each step knows only where it came from, so the places are gathered from the end and then
    // read in reverse.
    std::vector<size_t> places;
    for (size_t i = length; i > 0; i -= m_steps[i].length) places.push_back(i);
    Counts result;
    Recent distances = m_recent;
    for (auto place = places.rbegin(); place != places.rend(); ++place) {
        const Step& step = m_steps[*place];
        Item item;
        if (step.length == 1)
            item.code = m_data[at + *place - 1];
        else
            item = itemOf(step.length, step.distance, distances);
        ++result.codes[item.code];
        if (item.longCode < longCodes) ++result.longs[item.longCode];
        found.push_back(item);
    }
    // m_recent itself is not touched, so packFrame can collect a trial way and then the real one
    // from the same start. It takes the result over from here.
    m_steps[length].recent = distances;
    return result;
}

void LzxEncoder::packFrame(size_t at, size_t length, Bits& out) {
    findMatches(at, length);
    std::vector<Item> found;
    choose(at, length);
    if (m_items.empty()) {  // the prices were another block's, or a guess
        m_prices.follow(collect(at, length, found));
        // The first way served only to get prices from real counts. The matches are still in
        // place, so just the choice is repeated.
        found.clear();
        choose(at, length);
    }
    const Counts own = collect(at, length, found);
    m_recent = m_steps[length].recent;
    Counts together = m_counts;
    together.add(own);
    // Compares the open block and this frame as two blocks with both as one. If two are cheaper,
    // the open block goes out now and this frame begins the next.
    if (!m_items.empty() && m_counts.bits() + own.bits() < together.bits()) {
        sendBlock(out);
        together = own;
    }
    m_items.insert(m_items.end(), found.begin(), found.end());
    m_counts = together;
    m_prices.follow(m_counts);
}

namespace {

// What a piece begins with when another one stands before it: every byte takes eight bits, and there are no matches.
template <typename Lengths>
Lengths plainLengths() {
    // 256 codes of eight bits are a complete code; the lengths of all matches stay 0.
    Lengths lengths;
    std::fill_n(lengths.codes.begin(), 256, uint8_t{8});
    return lengths;
}

}  // namespace

std::vector<std::string> LzxEncoder::pack(std::string_view piece, bool isFirst, bool isLast) {
    m_data.assign(piece.begin(), piece.end());
    m_data.resize(piece.size() + 8);
    m_finder.start(m_data.data(), piece.size());
    // No counts exist yet, so bytes are taken as eight times as frequent as any other code.
    Counts guess;
    guess.codes.fill(1);
    std::fill_n(guess.codes.begin(), 256, 8);
    guess.longs.fill(1);
    m_prices.follow(guess);
    // A later piece does not know the distances in use where the one before it ends. With zeros,
    // choose does not offer them, and a distance is written in full until this piece has used it
    // itself.
    m_recent = isFirst ? Recent{1, 1, 1} : Recent{};
    m_known = isFirst ? Lengths{} : plainLengths<Lengths>();

    Bits out;
    if (isFirst) out.put(1, 0);  // calls in programs are not translated
    // A piece that is not the last must have at least one byte, as its last byte is held back. Of
    // 65536 bytes the second frame packs 32767, and the byte sent on its own then fills it up.
    const size_t end = piece.size() - !isLast;
    for (size_t at = 0; at < end; at += frameSize) packFrame(at, std::min(frameSize, end - at), out);
    sendBlock(out);
    if (!isLast) {  // the last byte brings the codes back to what the next piece takes for granted
        m_items.push_back({m_data[end]});
        // Leaves m_known at the plain lengths, the very ones with which a later piece starts, so
        // both sides of the seam agree without waiting for each other.
        sendItems(plainLengths<Lengths>(), out);
    }
    out.endFrame();
    return std::move(out.frames);
}

void LzxEncoder::sendBlock(Bits& out) {
    if (m_items.empty()) return;
    Lengths lengths;
    makeLengths(m_counts.codes, lengths.codes);
    makeLengths(m_counts.longs, lengths.longs);
    sendItems(lengths, out);
    m_counts = {};
}

namespace {

struct LengthCode {
    uint8_t code, extraBits = 0, extra = 0;
};

// Lengths are written as the difference to those of the block before, zeros and short runs of one length together.
std::vector<LengthCode> lengthCodesFor(std::span<const uint8_t> before, std::span<const uint8_t> lengths) {
    std::vector<LengthCode> codes;
    for (size_t i = 0; i < lengths.size();) {
        size_t run = 1;
        while (i + run < lengths.size() && lengths[i + run] == lengths[i]) ++run;
        // Modulo 17, as lengths go from 0 to 16: from 5 to 7 gives 15, and 5 - 15 + 17 leads back
        // to 7.
        const auto difference = static_cast<uint8_t>((before[i] + 17 - lengths[i]) % 17);
        if (lengths[i] == 0 && run >= 20) {
            // A longer run is taken in parts: 60 zeros become code 18 for 51 of them, extra 31,
            // and then code 17 for the other 9, extra 5.
            run = std::min<size_t>(run, 51);
            codes.push_back({18, 5, static_cast<uint8_t>(run - 20)});
        } else if (lengths[i] == 0 && run >= 4) {
            codes.push_back({17, 4, static_cast<uint8_t>(run - 4)});
        } else if (run >= 4) {
            run = std::min<size_t>(run, 5);
            codes.push_back({19, 1, static_cast<uint8_t>(run - 4)});
            // The difference after code 19 is that of the first place of the run and gives the
            // length for the whole run, whatever the others had before.
            codes.push_back({difference});
        } else {
            run = 1;
            codes.push_back({difference});
        }
        i += run;
    }
    return codes;
}

// A template because Bits is private to LzxEncoder and cannot be named by a function outside it.
template <typename Bits>
void sendLengths(std::span<const uint8_t> before, std::span<const uint8_t> lengths, Bits& out) {
    const std::vector<LengthCode> list = lengthCodesFor(before, lengths);
    std::array<uint32_t, lengthCodes> counts{};
    for (const LengthCode& each : list) ++counts[each.code];
    std::array<uint8_t, lengthCodes> codeLengths;
    std::array<uint16_t, lengthCodes> codes{};
    makeLengths(counts, codeLengths);
    MakeCodes(codeLengths, codes);
    for (const uint8_t length : codeLengths) out.put(4, length);
    for (const LengthCode& each : list) {
        out.put(codeLengths[each.code], codes[each.code]);
        out.put(each.extraBits, each.extra);
    }
}

}  // namespace

void LzxEncoder::sendItems(const Lengths& lengths, Bits& out) {
    constexpr uint32_t verbatim = 1;
    uint32_t size = 0;
    for (const Item& item : m_items) size += item.size;
    out.put(3, verbatim);
    out.put(24, size);
    // The lengths go out in three parts, each with its own small code: bytes, matches and long
    // lengths. Of the matches only the slots of this window are sent, 240 codes for 15 bits.
    const std::span<const uint8_t> before(m_known.codes), now(lengths.codes);
    sendLengths(before.first(256), now.first(256), out);
    sendLengths(before.subspan(256, m_usedCodes - 256), now.subspan(256, m_usedCodes - 256), out);
    sendLengths(std::span<const uint8_t>(m_known.longs), std::span<const uint8_t>(lengths.longs), out);
    // Only after the three parts are sent, as they are differences to the old lengths.
    m_known = lengths;

    std::array<uint16_t, mainCodes> codes{};
    std::array<uint16_t, longCodes> longs{};
    MakeCodes(lengths.codes, codes);
    MakeCodes(lengths.longs, longs);
    for (const Item& item : m_items) {
        out.put(lengths.codes[item.code], codes[item.code]);
        if (item.longCode < longCodes) out.put(lengths.longs[item.longCode], longs[item.longCode]);
        out.put(item.restBits, item.rest);
        // After all bits of the item, since this may close the frame, and what is put next belongs
        // to the next one.
        out.pass(item.size);
    }
    m_items.clear();
}
