/*
 * Finds Huffman code lengths for symbol frequencies, and the codes that belong to such lengths.
 * MakeCodeLengths sorts the symbols that occur, joins them to a tree, reads off the depths and
 * cuts them to 16 bits, then repairs the lengths so that they fit a prefix code again. MakeCodes
 * needs nothing but the lengths, so a decoder that knows them gets the same codes.
 */
#include "engine/codecs/code_lengths.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

constexpr unsigned longest = 16;
// No more symbols than this may occur, as the arrays below have room for no more.
constexpr size_t mostSymbols = 656;

}  // namespace

unsigned MakeCodeLengths(std::span<const uint32_t> frequencies, std::span<uint8_t> lengths) {
    std::fill(lengths.begin(), lengths.end(), uint8_t{0});
    std::array<uint64_t, mostSymbols> sorted;  // frequency above, symbol below
    size_t count = 0;
    for (size_t symbol = 0; symbol < frequencies.size(); ++symbol) {
        // Equal frequencies are sorted by symbol, so the result is the same on each run.
        if (frequencies[symbol]) sorted[count++] = uint64_t{frequencies[symbol]} << 16 | symbol;
    }
    if (count < 2) return static_cast<unsigned>(count);
    std::sort(sorted.begin(), sorted.begin() + count);

    // Leaves and joined nodes both come in rising order, so the two rarest are always at the front of one of them.
    std::array<uint64_t, mostSymbols> weight;
    std::array<uint16_t, 2 * mostSymbols> parent;
    size_t leaf = 0, joined = 0;
    for (size_t made = 0; made + 1 < count; ++made) {
        uint64_t sum = 0;
        for (int i = 0; i < 2; ++i) {
            // `joined == made` means that no joined node is waiting; it is asked first because
            // `weight[joined]` is not set then. Frequencies 1, 1, 2, 4 give sums 2, 4, 8 and
            // lengths 3, 3, 2, 1.
            const bool isLeaf = leaf < count && (joined == made || sorted[leaf] >> 16 <= weight[joined]);
            const size_t node = isLeaf ? leaf : count + joined;
            sum += isLeaf ? sorted[leaf] >> 16 : weight[joined];
            ++(isLeaf ? leaf : joined);
            parent[node] = static_cast<uint16_t>(count + made);
        }
        weight[made] = sum;
    }
    std::array<uint8_t, 2 * mostSymbols> depth;
    std::array<unsigned, longest + 1> counts{};
    const size_t root = 2 * count - 2;
    depth[root] = 0;
    uint32_t total = 0;
    // Parents have higher numbers than their children, so going down finds each parent's depth
    // already set.
    for (size_t node = root; node-- > 0;) {
        depth[node] = static_cast<uint8_t>(std::min<unsigned>(depth[parent[node]] + 1u, 255));
        if (node >= count) continue;
        const unsigned length = std::min<unsigned>(depth[node], longest);
        ++counts[length];
        // Counts the room that codes take in units of the longest one: length 1 takes 32768, and a
        // full tree 65536.
        total += 1u << (longest - length);
    }
    // Too long codes were cut, so there are too many: each step down in the tree makes room for one.
    for (; total > 1u << longest; --total) {
        --counts[longest];
        unsigned length = longest - 1;
        while (counts[length] == 0) --length;
        --counts[length];
        // One code of 16 bits goes and a shorter one becomes two that are a bit longer. The number
        // of symbols stays, and the room falls by exactly one.
        counts[length + 1] += 2;
    }
    size_t next = 0;
    for (unsigned length = longest; length > 0; --length) {
        // `sorted` begins with the rarest symbols, so they get the longest codes.
        for (unsigned i = 0; i < counts[length]; ++i) lengths[sorted[next++] & 0xFFFF] = static_cast<uint8_t>(length);
    }
    return static_cast<unsigned>(count);
}

void MakeCodes(std::span<const uint8_t> lengths, std::span<uint16_t> codes) {
    std::array<uint32_t, longest + 2> next{};
    // Counts stand one place higher, so that the loop below can put first codes into the same
    // array without losing a count it still needs.
    for (const uint8_t length : lengths) ++next[length + 1];
    next[1] = 0;
    uint32_t code = 0;
    for (unsigned length = 1; length <= longest; ++length) {
        const uint32_t count = next[length + 1];
        next[length] = code;
        // Lengths 3, 3, 2, 1 give the first codes 0, 10 and 110 in binary; the second symbol of
        // length 3 gets 111.
        code = (code + count) << 1;
    }
    for (size_t symbol = 0; symbol < lengths.size(); ++symbol) {
        if (lengths[symbol]) codes[symbol] = static_cast<uint16_t>(next[lengths[symbol]]++);
    }
}
