/*
 * Unpacks LZX data into a ring window that lives on from call to call. frame() appends the packed
 * bytes to what the last call left over, then reads block headers and decodes or copies items
 * until the frame is full, and finally undoes the call translation in a copy. The window, the
 * recent distances, the code lengths and the rest of an open block carry over, so frames have to
 * come in order with none left out. A failed call leaves this state half changed.
 */
#include "sfx/stub/lzx_decoder.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t shortestMatch = 2;

constexpr unsigned extraBitsOf(unsigned slot) {
    return slot < 4 ? 0 : std::min(slot / 2 - 1, 17u);
}

constexpr size_t slotsOf(unsigned windowBits) {
    return windowBits == 21 ? 50 : windowBits == 20 ? 42 : 2 * windowBits;
}

}  // namespace

// Puts words right behind the valid bits until 48 to 63 are there. Past the end `at` still moves
// on, by which frame() notices data that were too short.
inline void LzxDecoder::Bits::refill() {
    for (; count < 48; count += 16, at += 2) {
        uint16_t word = 0;
        if (at + 2 <= bytes.size()) memcpy(&word, bytes.data() + at, sizeof word);
        buffer |= uint64_t{word} << (48 - count);
    }
}

inline unsigned LzxDecoder::Bits::take(unsigned number) {
    if (count < number) refill();
    // Two shifts, because for zero bits a single one by 64 would be undefined.
    const auto value = static_cast<unsigned>(buffer >> 1 >> (63 - number));
    buffer <<= number;
    count -= number;
    return value;
}

void LzxDecoder::Bits::toWord() {
    // With 37 bits left, two whole words go back, so `at` drops by 4, and 5 bits are lost.
    at -= count / 16 * 2;
    buffer = count = 0;
}

// Codes of one length are consecutive numbers in the order of their symbols: lengths 1, 2, 2 give
// 0, 10, 11. Too many codes for a length fail; gaps are allowed, and read() answers them with
// NoSymbol.
bool LzxDecoder::Code::build(const uint8_t* lengths, size_t number) {
    m_counts.fill(0);
    for (size_t symbol = 0; symbol < number; ++symbol) ++m_counts[lengths[symbol]];
    std::array<uint32_t, longest + 2> nextCode{}, nextPlace{};
    for (unsigned length = 1; length <= longest; ++length) {
        if (nextCode[length] + m_counts[length] > 1u << length) return false;
        nextCode[length + 1] = (nextCode[length] + m_counts[length]) << 1;
        nextPlace[length + 1] = nextPlace[length] + m_counts[length];
    }
    m_table.fill(0);
    for (size_t symbol = 0; symbol < number; ++symbol) {
        const unsigned length = lengths[symbol];
        if (length == 0) continue;
        m_sorted[nextPlace[length]++] = static_cast<uint16_t>(symbol);
        if (length > tableBits) continue;
        // The entry is repeated for every value of the bits behind the code: one of 3 bits fills 1
        // << 8 places. The length is at least 1, so that 0 stays free for longer codes.
        std::fill_n(m_table.begin() + (nextCode[length]++ << (tableBits - length)), 1 << (tableBits - length),
                    static_cast<uint16_t>(symbol << 4 | length));
    }
    return true;
}

inline unsigned LzxDecoder::Code::read(Bits& from) const {
    if (const unsigned entry = m_table[from.buffer >> (64 - tableBits)]) {
        from.take(entry & 15);
        return entry >> 4;
    }
    unsigned first = 0, index = 0;
    for (unsigned length = 1; length <= longest; ++length) {
        const auto code = static_cast<unsigned>(from.buffer >> (64 - length));
        if (code - first < m_counts[length]) {
            from.take(length);
            return m_sorted[index + code - first];
        }
        index += m_counts[length];
        first = (first + m_counts[length]) << 1;
    }
    return NoSymbol;
}

LzxDecoder::LzxDecoder(unsigned windowBits)
    : m_window(size_t{1} << windowBits), m_usedMainCodes(literals + 8 * slotsOf(windowBits)) {
    // Each slot begins where the one before ends: 0, 1, 2, 3, 4, 6, 8, 12 and so on. distanceOf()
    // takes 2 off.
    for (unsigned slot = 1; slot < mostSlots; ++slot)
        m_slotBases[slot] = m_slotBases[slot - 1] + (1 << extraBitsOf(slot - 1));
}

// Lengths are told as differences from those of the block before, in a code of their own.
bool LzxDecoder::readLengths(uint8_t* lengths, size_t number) {
    constexpr unsigned differences = 17, fewZeros = 17, manyZeros = 18, sameLengths = 19;
    uint8_t ownLengths[20];
    for (uint8_t& length : ownLengths) length = static_cast<uint8_t>(m_bits.take(4));
    Code code;
    if (!code.build(ownLengths, sizeof ownLengths)) return false;
    for (size_t at = 0; at < number;) {
        m_bits.refill();
        unsigned symbol = code.read(m_bits);
        const bool areZeros = symbol == fewZeros || symbol == manyZeros;
        size_t run = 1;
        if (areZeros) {
            run = symbol == fewZeros ? 4 + m_bits.take(4) : 20 + m_bits.take(5);
        } else if (symbol == sameLengths) {
            // The difference follows as a symbol of its own. areZeros is settled before, so a
            // second 17 or 18 is refused below.
            run = 4 + m_bits.take(1);
            symbol = code.read(m_bits);
        }
        if (!areZeros && symbol >= differences) return false;
        run = std::min(run, number - at);
        // An old length of 5 and the symbol 2 give (5 + 17 - 2) % 17 = 3. The whole run gets the
        // value made from its first old length.
        std::fill_n(lengths + at, run, areZeros ? 0 : (lengths[at] + differences - symbol) % differences);
        at += run;
    }
    return true;
}

bool LzxDecoder::readBlockHeader() {
    // Uncompressed data leave the bit buffer empty, so this skips exactly the byte that filled up
    // an odd block.
    if (m_paddingFollows) ++m_bits.at;
    m_blockType = m_bits.take(3);
    m_blockLeft = m_bits.take(24);
    m_paddingFollows = m_blockType == Uncompressed && m_blockLeft % 2;
    if (m_blockType == Uncompressed) {
        if (m_bits.count % 16 == 0) m_bits.take(16);  // behind a word that is used up stands one that only fills up
        m_bits.toWord();
        if (m_bits.at + sizeof m_recent > m_input.size()) return false;
        memcpy(m_recent.data(), m_input.data() + m_bits.at, sizeof m_recent);
        m_bits.at += sizeof m_recent;
        return true;
    }
    if (m_blockType == Aligned) {
        uint8_t lengths[8];
        for (uint8_t& length : lengths) length = static_cast<uint8_t>(m_bits.take(3));
        if (!m_alignedCode.build(lengths, sizeof lengths)) return false;
    } else if (m_blockType != Verbatim) {
        return false;
    }
    // Bytes and copies have a small code each. Uncompressed blocks leave the lengths as they are,
    // and the next coded block builds on them.
    return readLengths(m_mainLengths.data(), literals) &&
           readLengths(m_mainLengths.data() + literals, m_usedMainCodes - literals) &&
           m_mainCode.build(m_mainLengths.data(), m_usedMainCodes) &&
           readLengths(m_lengthLengths.data(), lengthCodes) && m_lengthCode.build(m_lengthLengths.data(), lengthCodes);
}

// 0 for damaged data.
inline uint32_t LzxDecoder::distanceOf(unsigned slot, Bits& from) {
    if (slot < m_recent.size()) {
        // A swap, not a rotation: slot 2 turns a, b, c into c, b, a.
        std::swap(m_recent[0], m_recent[slot]);
        return m_recent[0];
    }
    from.refill();
    const unsigned extra = extraBitsOf(slot);
    uint32_t distance = m_slotBases[slot] - 2;
    if (m_blockType == Aligned && extra >= 3) {
        // Slot 10 has base 32 and 4 bits: a 1 from the stream and a 5 from the aligned code give
        // 30 + 8 + 5 = 43.
        distance += from.take(extra - 3) << 3;
        const unsigned low = m_alignedCode.read(from);
        if (low == Code::NoSymbol) return 0;
        distance += low;
    } else {
        distance += from.take(extra);
    }
    m_recent = {distance, m_recent[0], m_recent[1]};
    return distance;
}

bool LzxDecoder::decodeItems(size_t end) {
    Bits from = m_bits;  // as local variables these stay in registers
    size_t at = m_place;
    char8_t* const bytes = m_window.data();
    // Until the window has been filled once, only the bytes in front of `at` exist; later a copy
    // may reach back over all of it.
    const size_t size = m_window.size(), before = m_produced >= size ? size : 0;
    while (at < end) {
        from.refill();
        const unsigned symbol = m_mainCode.read(from);
        if (symbol < literals) {
            bytes[at++] = static_cast<char8_t>(symbol);
            continue;
        }
        if (symbol == Code::NoSymbol) return false;
        const unsigned more = symbol % 8 == 7 ? m_lengthCode.read(from) : 0;
        const size_t length = shortestMatch + symbol % 8 + more;
        const size_t distance = distanceOf((symbol - literals) / 8, from);
        if (more == Code::NoSymbol || length > end - at || distance == 0 || distance > std::max(at, before))
            return false;
        // memcpy needs a source that neither overlaps the target nor wraps round. With distance 1
        // and length 5 the loop repeats the last byte five times.
        if (distance <= at && distance >= length) {
            memcpy(bytes + at, bytes + at - distance, length);
        } else {
            for (size_t i = at; i < at + length; ++i) bytes[i] = bytes[(i - distance) & (size - 1)];
        }
        at += length;
    }
    m_bits = from;
    m_place = at;
    return true;
}

bool LzxDecoder::copyUncompressed(size_t end) {
    if (m_bits.at + (end - m_place) > m_input.size()) return false;
    memcpy(m_window.data() + m_place, m_input.data() + m_bits.at, end - m_place);
    m_bits.at += end - m_place;
    m_place = end;
    return true;
}

// The packer may have turned the relative addresses of x86 calls into absolute ones, which repeat more often.
std::string_view LzxDecoder::undoCallTranslation(std::string_view frame) {
    constexpr size_t untouchedEnd = 10;
    constexpr uint64_t translatedBytes = 1 << 30;
    if (m_translationSize == 0 || m_produced >= translatedBytes) return frame;
    // Works on a copy: later frames copy from the window, which has to keep the translated bytes.
    m_translated = frame;
    for (size_t at = 0; at + untouchedEnd < m_translated.size(); ++at) {
        if (m_translated[at] != '\xE8') continue;
        const auto here = static_cast<int64_t>(m_produced + at);
        int32_t address = 0;
        memcpy(&address, &m_translated[at + 1], sizeof address);
        // At position 1000, 1500 becomes 500; with a translation size of 10000, -200 becomes 9800.
        // Addresses outside the range stay.
        if (address >= -here && address < m_translationSize)
            address = static_cast<int32_t>(address >= 0 ? address - here : int64_t{address} + m_translationSize);
        memcpy(&m_translated[at + 1], &address, sizeof address);
        at += sizeof address;
    }
    return m_translated;
}

std::optional<std::string_view> LzxDecoder::frame(std::string_view packed, size_t length) {
    if (m_produced % FrameSize != 0 || length == 0 || length > FrameSize || m_input.size() - m_bits.at > FrameSize)
        return std::nullopt;
    m_input.erase(0, m_bits.at).append(packed);  // a frame's last bytes may belong to the next one
    m_bits = {m_input};
    if (m_produced == 0 && m_bits.take(1)) m_translationSize = static_cast<int32_t>(m_bits.take(32));

    // The window holds a whole number of frames, and those before the last are full, so none wraps
    // round.
    const size_t begin = m_place %= m_window.size(), end = begin + length;
    while (m_place < end) {
        if (m_blockLeft == 0 && (!readBlockHeader() || m_bits.at > m_input.size() + sizeof m_bits.buffer))
            return std::nullopt;
        const size_t count = std::min<size_t>(m_blockLeft, end - m_place);
        m_blockLeft -= static_cast<uint32_t>(count);
        if (!(m_blockType == Uncompressed ? copyUncompressed(m_place + count) : decodeItems(m_place + count)))
            return std::nullopt;
    }
    // Gives back what was read ahead; only then does `at` show whether the data sufficed.
    m_bits.toWord();
    if (m_bits.at > m_input.size()) return std::nullopt;
    const std::string_view result =
        undoCallTranslation({reinterpret_cast<const char*>(m_window.data()) + begin, length});
    // Raised only now, as the translation needs the position at which this frame began.
    m_produced += length;
    return result;
}
