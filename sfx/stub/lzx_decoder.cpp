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

inline void LzxDecoder::Bits::refill() {
    for (; count < 48; count += 16, at += 2) {
        uint16_t word = 0;
        if (at + 2 <= bytes.size()) memcpy(&word, bytes.data() + at, sizeof word);
        buffer |= uint64_t{word} << (48 - count);
    }
}

inline unsigned LzxDecoder::Bits::take(unsigned number) {
    if (count < number) refill();
    const auto value = static_cast<unsigned>(buffer >> 1 >> (63 - number));
    buffer <<= number;
    count -= number;
    return value;
}

void LzxDecoder::Bits::toWord() {
    at -= count / 16 * 2;
    buffer = count = 0;
}

bool LzxDecoder::Code::build(const uint8_t* lengths, size_t number) {
    counts.fill(0);
    for (size_t symbol = 0; symbol < number; ++symbol) ++counts[lengths[symbol]];
    std::array<uint32_t, longest + 2> nextCode{}, nextPlace{};
    for (unsigned length = 1; length <= longest; ++length) {
        if (nextCode[length] + counts[length] > 1u << length) return false;
        nextCode[length + 1] = (nextCode[length] + counts[length]) << 1;
        nextPlace[length + 1] = nextPlace[length] + counts[length];
    }
    table.fill(0);
    for (size_t symbol = 0; symbol < number; ++symbol) {
        const unsigned length = lengths[symbol];
        if (length == 0) continue;
        sorted[nextPlace[length]++] = static_cast<uint16_t>(symbol);
        if (length > tableBits) continue;
        std::fill_n(table.begin() + (nextCode[length]++ << (tableBits - length)), 1 << (tableBits - length),
                    static_cast<uint16_t>(symbol << 4 | length));
    }
    return true;
}

inline unsigned LzxDecoder::Code::read(Bits& from) const {
    if (const unsigned entry = table[from.buffer >> (64 - tableBits)]) {
        from.take(entry & 15);
        return entry >> 4;
    }
    unsigned first = 0, index = 0;
    for (unsigned length = 1; length <= longest; ++length) {
        const auto code = static_cast<unsigned>(from.buffer >> (64 - length));
        if (code - first < counts[length]) {
            from.take(length);
            return sorted[index + code - first];
        }
        index += counts[length];
        first = (first + counts[length]) << 1;
    }
    return NoSymbol;
}

LzxDecoder::LzxDecoder(unsigned windowBits)
    : window(size_t{1} << windowBits), usedMainCodes(literals + 8 * slotsOf(windowBits)) {
    for (unsigned slot = 1; slot < mostSlots; ++slot)
        slotBases[slot] = slotBases[slot - 1] + (1 << extraBitsOf(slot - 1));
}

// Lengths are told as differences from those of the block before, in a code of their own.
bool LzxDecoder::readLengths(uint8_t* lengths, size_t number) {
    constexpr unsigned differences = 17, fewZeros = 17, manyZeros = 18, sameLengths = 19;
    uint8_t ownLengths[20];
    for (uint8_t& length : ownLengths) length = static_cast<uint8_t>(bits.take(4));
    Code code;
    if (!code.build(ownLengths, sizeof ownLengths)) return false;
    for (size_t at = 0; at < number;) {
        bits.refill();
        unsigned symbol = code.read(bits);
        const bool areZeros = symbol == fewZeros || symbol == manyZeros;
        size_t run = 1;
        if (areZeros) {
            run = symbol == fewZeros ? 4 + bits.take(4) : 20 + bits.take(5);
        } else if (symbol == sameLengths) {
            run = 4 + bits.take(1);
            symbol = code.read(bits);
        }
        if (!areZeros && symbol >= differences) return false;
        run = std::min(run, number - at);
        std::fill_n(lengths + at, run, areZeros ? 0 : (lengths[at] + differences - symbol) % differences);
        at += run;
    }
    return true;
}

bool LzxDecoder::readBlockHeader() {
    if (paddingFollows) ++bits.at;
    blockType = bits.take(3);
    blockLeft = bits.take(24);
    paddingFollows = blockType == Uncompressed && blockLeft % 2;
    if (blockType == Uncompressed) {
        if (bits.count % 16 == 0) bits.take(16);
        bits.toWord();
        if (bits.at + sizeof recent > input.size()) return false;
        memcpy(recent.data(), input.data() + bits.at, sizeof recent);
        bits.at += sizeof recent;
        return true;
    }
    if (blockType == Aligned) {
        uint8_t lengths[8];
        for (uint8_t& length : lengths) length = static_cast<uint8_t>(bits.take(3));
        if (!alignedCode.build(lengths, sizeof lengths)) return false;
    } else if (blockType != Verbatim) {
        return false;
    }
    return readLengths(mainLengths.data(), literals) &&
           readLengths(mainLengths.data() + literals, usedMainCodes - literals) &&
           mainCode.build(mainLengths.data(), usedMainCodes) && readLengths(lengthLengths.data(), lengthCodes) &&
           lengthCode.build(lengthLengths.data(), lengthCodes);
}

// 0 for damaged data.
inline uint32_t LzxDecoder::distanceOf(unsigned slot, Bits& from) {
    if (slot < recent.size()) {
        std::swap(recent[0], recent[slot]);
        return recent[0];
    }
    from.refill();
    const unsigned extra = extraBitsOf(slot);
    uint32_t distance = slotBases[slot] - 2;
    if (blockType == Aligned && extra >= 3) {
        distance += from.take(extra - 3) << 3;
        const unsigned low = alignedCode.read(from);
        if (low == Code::NoSymbol) return 0;
        distance += low;
    } else {
        distance += from.take(extra);
    }
    recent = {distance, recent[0], recent[1]};
    return distance;
}

bool LzxDecoder::decodeItems(size_t end) {
    Bits from = bits;  // as local variables these stay in registers
    size_t at = place;
    char8_t* const bytes = window.data();
    const size_t size = window.size(), before = produced >= size ? size : 0;
    while (at < end) {
        from.refill();
        const unsigned symbol = mainCode.read(from);
        if (symbol < literals) {
            bytes[at++] = static_cast<char8_t>(symbol);
            continue;
        }
        if (symbol == Code::NoSymbol) return false;
        const unsigned more = symbol % 8 == 7 ? lengthCode.read(from) : 0;
        const size_t length = shortestMatch + symbol % 8 + more;
        const size_t distance = distanceOf((symbol - literals) / 8, from);
        if (more == Code::NoSymbol || length > end - at || distance == 0 || distance > std::max(at, before))
            return false;
        if (distance <= at && distance >= length) {
            memcpy(bytes + at, bytes + at - distance, length);
        } else {
            for (size_t i = at; i < at + length; ++i) bytes[i] = bytes[(i - distance) & (size - 1)];
        }
        at += length;
    }
    bits = from;
    place = at;
    return true;
}

bool LzxDecoder::copyUncompressed(size_t end) {
    if (bits.at + (end - place) > input.size()) return false;
    memcpy(window.data() + place, input.data() + bits.at, end - place);
    bits.at += end - place;
    place = end;
    return true;
}

// The packer may have turned the relative addresses of x86 calls into absolute ones, which repeat more often.
std::string_view LzxDecoder::undoCallTranslation(std::string_view frame) {
    constexpr size_t untouchedEnd = 10;
    constexpr uint64_t translatedBytes = 1 << 30;
    if (translationSize == 0 || produced >= translatedBytes) return frame;
    translated = frame;
    for (size_t at = 0; at + untouchedEnd < translated.size(); ++at) {
        if (translated[at] != '\xE8') continue;
        const auto here = static_cast<int64_t>(produced + at);
        int32_t address = 0;
        memcpy(&address, &translated[at + 1], sizeof address);
        if (address >= -here && address < translationSize)
            address = static_cast<int32_t>(address >= 0 ? address - here : int64_t{address} + translationSize);
        memcpy(&translated[at + 1], &address, sizeof address);
        at += sizeof address;
    }
    return translated;
}

std::optional<std::string_view> LzxDecoder::frame(std::string_view packed, size_t length) {
    if (produced % FrameSize != 0 || length == 0 || length > FrameSize || input.size() - bits.at > FrameSize)
        return std::nullopt;
    input.erase(0, bits.at).append(packed);  // a frame's last bytes may belong to the next one
    bits = {input};
    if (produced == 0 && bits.take(1)) translationSize = static_cast<int32_t>(bits.take(32));

    const size_t begin = place %= window.size(), end = begin + length;
    while (place < end) {
        if (blockLeft == 0 && (!readBlockHeader() || bits.at > input.size() + sizeof bits.buffer)) return std::nullopt;
        const size_t count = std::min<size_t>(blockLeft, end - place);
        blockLeft -= static_cast<uint32_t>(count);
        if (!(blockType == Uncompressed ? copyUncompressed(place + count) : decodeItems(place + count)))
            return std::nullopt;
    }
    bits.toWord();
    if (bits.at > input.size()) return std::nullopt;
    const std::string_view result = undoCallTranslation({reinterpret_cast<const char*>(window.data()) + begin, length});
    produced += length;
    return result;
}
