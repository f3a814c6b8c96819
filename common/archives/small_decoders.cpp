#include "common/archives/small_decoders.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

namespace {

uint8_t byteAt(std::string_view bytes, size_t place) {
    return static_cast<uint8_t>(bytes[place]);
}

// Codes stand with their lowest bit first, in groups of eight of one width; a change of width skips the group's rest.
class CodeReader {
public:
    explicit CodeReader(std::string_view bytes) : bytes(bytes) {}

    std::optional<uint32_t> next(unsigned width) {
        if (width != groupWidth) startGroup(width);
        if (bit + width > bytes.size() * 8) return {};
        uint32_t code = 0;
        for (unsigned i = 0; i < width; ++i, ++bit) code |= (byteAt(bytes, bit / 8) >> (bit % 8) & 1u) << i;
        return code;
    }
    void startGroup(unsigned width) {
        if (groupWidth) {
            const size_t group = groupWidth * 8;
            bit = groupStart + (bit - groupStart + group - 1) / group * group;
        }
        groupStart = bit;
        groupWidth = width;
    }

private:
    std::string_view bytes;
    size_t bit = 0, groupStart = 0;
    unsigned groupWidth = 0;
};

}  // namespace

std::optional<std::string> DecodeCompressStart(std::string_view file, size_t wanted) {
    constexpr uint32_t Clear = 256, None = UINT32_MAX;
    if (file.size() < 3) return {};
    const unsigned widest = byteAt(file, 2) & 0x1F;
    const bool clears = byteAt(file, 2) & 0x80;
    if (widest < 9 || widest > 16) return {};

    struct Text {
        uint32_t before;
        uint8_t last;
    };
    const uint32_t firstFree = clears ? Clear + 1 : Clear;
    std::vector<Text> texts(firstFree);
    for (uint32_t i = 0; i < 256; ++i) texts[i] = {None, static_cast<uint8_t>(i)};

    CodeReader codes(file.substr(3));
    unsigned width = 9;
    uint32_t previous = None;
    uint8_t firstByte = 0;
    std::string out;
    while (out.size() < wanted) {
        // The writer changes the width when its table is one entry ahead of ours.
        if (texts.size() > (size_t{1} << width) - 1 && width < widest) ++width;
        const std::optional<uint32_t> code = codes.next(width);
        if (!code) break;
        if (clears && *code == Clear) {
            texts.resize(firstFree);
            codes.startGroup(9);
            width = 9;
            previous = None;
            continue;
        }
        // A code may name the very text that it is about to complete.
        const bool own = previous != None && *code == texts.size();
        if (!own && *code >= (previous != None ? texts.size() : 256)) return {};
        std::string text;
        if (own) text += static_cast<char>(firstByte);
        for (uint32_t at = own ? previous : *code; at != None; at = texts[at].before)
            text += static_cast<char>(texts[at].last);
        std::reverse(text.begin(), text.end());
        firstByte = static_cast<uint8_t>(text[0]);
        if (previous != None && texts.size() < (size_t{1} << widest)) texts.push_back({previous, firstByte});
        previous = *code;
        out += text;
    }
    out.resize(std::min(out.size(), wanted));
    return out;
}

// A code table by lengths: in each length the lower codes go on, the upper ones are bytes, the last of all is the end.
std::optional<std::string> DecodePackStart(std::string_view file, size_t wanted) {
    constexpr size_t TableAt = 7, LongestCode = 24;
    if (file.size() < TableAt) return {};
    const size_t longest = byteAt(file, 6);
    if (longest < 1 || longest > LongestCode || file.size() < TableAt + longest) return {};

    std::array<uint32_t, LongestCode + 1> leaves{}, inner{}, first{};
    uint32_t bytes = 0;
    for (size_t length = 1; length <= longest; ++length) {
        leaves[length] = byteAt(file, TableAt + length - 1);
        if (length == longest) leaves[length] += 2;  // there are always two, so that they are not counted
        first[length] = bytes;
        bytes += leaves[length];
    }
    const uint32_t end = bytes - 1;
    const size_t literalsAt = TableAt + longest, dataAt = literalsAt + end;
    if (end > 256 || file.size() < dataAt) return {};
    uint32_t nodes = 0;
    for (size_t length = longest; length >= 1; --length) {
        nodes /= 2;
        inner[length] = nodes;
        nodes += leaves[length];
    }
    if (nodes != 2) return {};

    std::string out;
    uint32_t code = 0;
    size_t length = 0;
    for (size_t bit = dataAt * 8; out.size() < wanted && bit < file.size() * 8; ++bit) {
        code = code * 2 + (byteAt(file, bit / 8) >> (7 - bit % 8) & 1u);
        if (++length > longest) return {};
        if (code < inner[length]) continue;
        if (code - inner[length] >= leaves[length]) return {};
        const uint32_t leaf = first[length] + code - inner[length];
        if (leaf == end) break;
        out += file[literalsAt + leaf];
        code = 0;
        length = 0;
    }
    return out;
}
