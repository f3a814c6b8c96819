#include "common/archives/small_decoders.h"

#include <algorithm>
#include <string_view>

size_t CompressDecoder::fill(char* buffer, size_t wanted) {
    size_t filled = 0;
    while (filled < wanted) {
        const ptrdiff_t got = more(buffer + filled, wanted - filled);
        if (got <= 0) break;
        filled += static_cast<size_t>(got);
    }
    return filled;
}

CompressDecoder::State CompressDecoder::begin() {
    constexpr uint32_t clear = 256;
    std::array<char, 3> head{};
    if (fill(head.data(), head.size()) < head.size() || head[0] != '\x1F' || head[1] != '\x9D') return State::Damaged;
    widest = head[2] & 0x1F;
    clears = head[2] & 0x80;
    if (widest < 9 || widest > 16) return State::Damaged;
    firstFree = free = clears ? clear + 1 : clear;
    before.resize(size_t{1} << widest);
    last.resize(size_t{1} << widest);
    for (size_t i = 0; i < 256; ++i) last[i] = static_cast<uint8_t>(i);
    return State::Going;
}

// Codes stand with their lowest bit first, in groups of eight of one width; a change of width skips the group's rest.
bool CompressDecoder::next(uint32_t& code) {
    if (bit + width > groupBits) {
        groupBits = 8 * fill(reinterpret_cast<char*>(group.data()), width);
        bit = 0;
        if (groupBits < width) return false;
    }
    const size_t byte = bit / 8;
    const uint32_t bits = group[byte] | uint32_t{group[byte + 1]} << 8 | uint32_t{group[byte + 2]} << 16;
    code = bits >> (bit % 8) & ((1u << width) - 1);
    bit += width;
    return true;
}

// Decodes one code into `waiting`.
CompressDecoder::State CompressDecoder::expand() {
    constexpr uint32_t clear = 256;
    // The writer changes the width when its table is one entry ahead of ours.
    if (free > (uint32_t{1} << width) - 1 && width < widest) {
        ++width;
        groupBits = 0;
    }
    uint32_t code = 0;
    if (!next(code)) return State::Ended;
    if (clears && code == clear) {
        free = firstFree;
        width = 9;
        groupBits = 0;
        previous = none;
        return State::Going;
    }
    // A code may name the very text that it is about to complete.
    const bool own = previous != none && code == free;
    if (!own && code >= (previous != none ? free : 256)) return State::Damaged;
    if (own) waiting += static_cast<char>(firstByte);
    uint32_t text = own ? previous : code;
    for (; text >= 256; text = before[text]) waiting += static_cast<char>(last[text]);
    firstByte = static_cast<uint8_t>(text);
    waiting += static_cast<char>(firstByte);
    if (previous != none && free < before.size()) {
        before[free] = static_cast<uint16_t>(previous);
        last[free++] = firstByte;
    }
    previous = code;
    return State::Going;
}

ptrdiff_t CompressDecoder::read(char* buffer, size_t room) {
    if (state == State::Fresh) state = begin();
    size_t given = 0;
    while (given < room) {
        if (waiting.empty()) {
            if (state != State::Going) break;
            state = expand();
            continue;
        }
        const size_t part = std::min(room - given, waiting.size());
        std::reverse_copy(waiting.end() - static_cast<ptrdiff_t>(part), waiting.end(), buffer + given);
        waiting.resize(waiting.size() - part);
        given += part;
    }
    return given || state != State::Damaged ? static_cast<ptrdiff_t>(given) : -1;
}

int PackDecoder::byte() {
    if (at == filled) {
        const ptrdiff_t got = more(input.data(), input.size());
        if (got <= 0) return -1;
        at = 0;
        filled = static_cast<size_t>(got);
    }
    return static_cast<uint8_t>(input[at++]);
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
    longest = static_cast<size_t>(levels);
    uint32_t all = 0;
    for (size_t length = 1; length <= longest; ++length) {
        const int count = byte();
        if (count < 0) return false;
        // There are always two of the longest, so that they are not counted.
        leaves[length] = static_cast<uint32_t>(count) + (length == longest ? 2 : 0);
        first[length] = all;
        all += leaves[length];
    }
    if (all > mostLeaves) return false;
    for (uint32_t i = 0; i + 1 < all; ++i) {
        const int literal = byte();
        if (literal < 0) return false;
        literals += static_cast<char>(literal);
    }
    uint32_t nodes = 0;
    for (size_t length = longest; length >= 1; --length) {
        nodes /= 2;
        inner[length] = nodes;
        nodes += leaves[length];
    }
    return nodes == 2;
}

ptrdiff_t PackDecoder::read(char* buffer, size_t room) {
    if (state == State::Fresh) state = begin() ? State::Going : State::Damaged;
    size_t given = 0, length = 0;
    uint32_t code = 0;
    while (given < room && state == State::Going) {
        if (bitsLeft == 0) {
            const int next = byte();
            if (next < 0) {
                state = State::Damaged;  // the end has a code of its own
                break;
            }
            bits = static_cast<unsigned>(next);
            bitsLeft = 8;
        }
        code = code * 2 + (bits >> --bitsLeft & 1);
        if (++length > longest) {
            state = State::Damaged;
        } else if (code >= inner[length]) {
            const uint32_t leaf = first[length] + code - inner[length];
            if (code - inner[length] >= leaves[length])
                state = State::Damaged;
            else if (leaf == literals.size())
                state = endsWithZeros() ? State::Ended : State::Damaged;
            else
                buffer[given++] = literals[leaf];
            code = 0;
            length = 0;
        }
    }
    return given || state != State::Damaged ? static_cast<ptrdiff_t>(given) : -1;
}
