/*
 * Unpacks LZW and Huffman data into buffers of whatever size the caller has. Both decoders read
 * their header at the first read(), keep their place between calls and take their input through a
 * buffer that is refilled only when it is empty. What was decoded before damage is still given;
 * the negative number comes when a read has nothing else to give.
 */
#include "common/archives/small_decoders.h"

#include <algorithm>

// A failed read looks like the end here. Fewer than `most` bytes may come although more follow, so
// whoever needs a certain number has to go on asking, as fill() does.
std::string_view PackedInput::take(size_t most) {
    if (m_left.empty()) {
        const ptrdiff_t got = m_more(m_bytes.data(), m_bytes.size());
        if (got > 0) m_left = std::string_view(m_bytes.data(), static_cast<size_t>(got));
    }
    const std::string_view taken = m_left.substr(0, most);
    m_left.remove_prefix(taken.size());
    return taken;
}

size_t CompressDecoder::fill(char* buffer, size_t wanted) {
    size_t filled = 0;
    while (filled < wanted) {
        const std::string_view more = m_input.take(wanted - filled);
        if (more.empty()) break;
        filled += more.copy(buffer + filled, more.size());
    }
    return filled;
}

CompressDecoder::State CompressDecoder::begin() {
    constexpr uint32_t clear = 256;
    std::array<char, 3> head{};
    if (fill(head.data(), head.size()) < head.size() || head[0] != '\x1F' || head[1] != '\x9D') return State::Damaged;
    m_widest = head[2] & 0x1F;
    m_clears = head[2] & 0x80;
    if (m_widest < 9 || m_widest > 16) return State::Damaged;
    m_firstFree = m_free = m_clears ? clear + 1 : clear;
    m_before.resize(size_t{1} << m_widest);
    m_last.resize(size_t{1} << m_widest);
    for (size_t i = 0; i < 256; ++i) m_last[i] = static_cast<uint8_t>(i);
    return State::Going;
}

// Codes stand with their lowest bit first, in groups of eight of one width; a change of width skips the group's rest.
bool CompressDecoder::next(uint32_t& code) {
    if (m_bit + m_width > m_groupBits) {
        // Eight codes of 9 bits are 9 bytes, so the width is also the size of a group. The last
        // group may be shorter, and less than one code in it is the end.
        m_groupBits = 8 * fill(reinterpret_cast<char*>(m_group.data()), m_width);
        m_bit = 0;
        if (m_groupBits < m_width) return false;
    }
    const size_t byte = m_bit / 8;
    const uint32_t bits = m_group[byte] | uint32_t{m_group[byte + 1]} << 8 | uint32_t{m_group[byte + 2]} << 16;
    code = bits >> (m_bit % 8) & ((1u << m_width) - 1);
    m_bit += m_width;
    return true;
}

// Decodes one code into `waiting`.
CompressDecoder::State CompressDecoder::expand() {
    constexpr uint32_t clear = 256;
    // The writer changes the width when its table is one entry ahead of ours.
    if (m_free > (uint32_t{1} << m_width) - 1 && m_width < m_widest) {
        ++m_width;
        // With 9 bits this comes at m_free 512. An empty group makes next() read a new one, of 10
        // bytes, and drop what was left.
        m_groupBits = 0;
    }
    uint32_t code = 0;
    if (!next(code)) return State::Ended;
    if (m_clears && code == clear) {
        m_free = m_firstFree;
        m_width = 9;
        m_groupBits = 0;
        m_previous = none;
        return State::Going;
    }
    // A code may name the very text that it is about to complete.
    const bool own = m_previous != none && code == m_free;
    // The first code, also after a clearing, must be a plain byte, since no entry can be completed
    // yet. Keeping codes below m_free also makes each entry lead to a lower code, so that the loop
    // below ends.
    if (!own && code >= (m_previous != none ? m_free : 256)) return State::Damaged;
    // After 97 for "a", code 257 with m_free at 257 means "aa": the text before, and its first
    // byte once more. That byte goes in first because m_waiting is filled backwards.
    if (own) m_waiting += static_cast<char>(m_firstByte);
    uint32_t text = own ? m_previous : code;
    for (; text >= 256; text = m_before[text]) m_waiting += static_cast<char>(m_last[text]);
    m_firstByte = static_cast<uint8_t>(text);
    m_waiting += static_cast<char>(m_firstByte);
    if (m_previous != none && m_free < m_before.size()) {
        m_before[m_free] = static_cast<uint16_t>(m_previous);
        m_last[m_free++] = m_firstByte;
    }
    m_previous = code;
    return State::Going;
}

ptrdiff_t CompressDecoder::read(char* buffer, size_t room) {
    if (m_state == State::Fresh) m_state = begin();
    size_t given = 0;
    while (given < room) {
        if (m_waiting.empty()) {
            if (m_state != State::Going) break;
            m_state = expand();
            continue;
        }
        const size_t part = std::min(room - given, m_waiting.size());
        std::reverse_copy(m_waiting.end() - static_cast<ptrdiff_t>(part), m_waiting.end(), buffer + given);
        m_waiting.resize(m_waiting.size() - part);
        given += part;
    }
    return given || m_state != State::Damaged ? static_cast<ptrdiff_t>(given) : -1;
}

int PackDecoder::byte() {
    const std::string_view one = m_input.take(1);
    return one.empty() ? -1 : static_cast<uint8_t>(one[0]);
}

bool PackDecoder::endsWithZeros() {
    int next = 0;
    while (next == 0) next = byte();
    return next < 0;
}

bool PackDecoder::begin() {
    constexpr size_t mostLeaves = 257;  // all bytes and the end
    if (byte() != 0x1F || byte() != 0x1E) return false;
    for (int i = 0; i < 4; ++i) byte();  // the size, which the end code makes needless
    const int levels = byte();
    if (levels < 1 || levels > static_cast<int>(longestCode)) return false;
    m_longest = static_cast<size_t>(levels);
    uint32_t all = 0;
    for (size_t length = 1; length <= m_longest; ++length) {
        const int count = byte();
        if (count < 0) return false;
        // There are always two of the longest, so that they are not counted.
        m_leaves[length] = static_cast<uint32_t>(count) + (length == m_longest ? 2 : 0);
        m_first[length] = all;
        all += m_leaves[length];
    }
    if (all > mostLeaves) return false;
    for (uint32_t i = 0; i + 1 < all; ++i) {
        const int literal = byte();
        if (literal < 0) return false;
        m_literals += static_cast<char>(literal);
    }
    uint32_t nodes = 0;
    // Each two nodes of a level have one parent above. With one code of length 1 and two of length
    // 2, m_inner becomes 0 for length 2 and 2 / 2 = 1 for length 1; 1 + 1 then gives the two nodes
    // below the root.
    for (size_t length = m_longest; length >= 1; --length) {
        nodes /= 2;
        m_inner[length] = nodes;
        nodes += m_leaves[length];
    }
    return nodes == 2;
}

ptrdiff_t PackDecoder::read(char* buffer, size_t room) {
    if (m_state == State::Fresh) m_state = begin() ? State::Going : State::Damaged;
    // Both may start at zero in each call: the loop ends for lack of room only behind a whole
    // code. Bits left of a byte wait in m_bits.
    size_t given = 0, length = 0;
    uint32_t code = 0;
    while (given < room && m_state == State::Going) {
        if (m_bitsLeft == 0) {
            const int next = byte();
            if (next < 0) {
                m_state = State::Damaged;  // the end has a code of its own
                break;
            }
            m_bits = static_cast<unsigned>(next);
            m_bitsLeft = 8;
        }
        code = code * 2 + (m_bits >> --m_bitsLeft & 1);
        if (++length > m_longest) {
            m_state = State::Damaged;
        } else if (code >= m_inner[length]) {
            // With one code of length 1 and two of length 2, bit 1 is leaf 0 + 1 - 1 = 0, and bits
            // 01 are leaf 1 + 1 - 0 = 2, the end.
            const uint32_t leaf = m_first[length] + code - m_inner[length];
            if (code - m_inner[length] >= m_leaves[length])
                m_state = State::Damaged;
            else if (leaf == m_literals.size())
                m_state = endsWithZeros() ? State::Ended : State::Damaged;
            else
                buffer[given++] = m_literals[leaf];
            code = 0;
            length = 0;
        }
    }
    return given || m_state != State::Damaged ? static_cast<ptrdiff_t>(given) : -1;
}
