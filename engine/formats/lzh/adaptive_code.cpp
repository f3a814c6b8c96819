/*
 * Decodes symbols and positions with Huffman trees that both sides adjust alike, so no code
 * lengths stand in the data. item() walks from the root to a leaf and counts it, and increment()
 * carries the count upwards; position() does the same in "-lh2-", while "-lh1-" has a fixed code
 * for positions. start() must come first, as it makes the trees and the stock of block numbers
 * that they share.
 */
#include "engine/formats/lzh/adaptive_code.h"

#include <numeric>

#include "engine/formats/lzh/block_code.h"

namespace {

constexpr int fullFrequency = 0x8000, rootFrequency = 0xFFFF;

}  // namespace

void LzhAdaptiveCode::start(LzhBits& source, const LzhWindow& produced, bool lh2) {
    m_bits = &source;
    m_window = &produced;
    m_isLh2 = lh2;
    m_symbols = m_isLh2 ? 286 : Symbols;
    m_escape = m_isLh2 ? m_symbols - 1 : 512;  // 512: there is none
    startCharacters();
    if (m_isLh2)
        startPositions();
    else
        m_fixedPositions.build(LzhFixedLengths<64>(3, {1, 4, 12, 24, 48}));
}

int LzhAdaptiveCode::newBlock(int edgeNode) {
    const int number = m_stock[m_available++];
    m_edge[number] = edgeNode;
    return number;
}

void LzhAdaptiveCode::startCharacters() {
    m_frequency.fill(0);
    m_child.fill(0);
    m_parent.fill(0);
    m_block.fill(0);
    m_edge.fill(0);
    std::iota(m_stock.begin(), m_stock.end(), 0);
    // Leaves fill the rear, symbol 0 last: with 286 symbols they take nodes 570 down to 285, and
    // each inner node then sums a pair behind it.
    int node = m_symbols * 2 - 2;
    for (int symbol = 0; symbol < m_symbols; ++symbol, --node) {
        m_frequency[node] = 1;
        m_child[node] = ~symbol;
        m_leaf[symbol] = node;
        m_block[node] = 1;
    }
    // Number 1 belongs to the leaves. Number 0 is never handed out, so the unused node behind the
    // last one can't pass for an equal in increment().
    m_available = 2;
    m_edge[1] = m_symbols - 1;
    for (int below = m_symbols * 2 - 2; node >= 0; --node, below -= 2) {
        m_frequency[node] = m_frequency[below] + m_frequency[below - 1];
        m_child[node] = below;
        m_parent[below] = m_parent[below - 1] = node;
        if (m_frequency[node] == m_frequency[node + 1])
            m_edge[m_block[node] = m_block[node + 1]] = node;
        else
            m_block[node] = newBlock(node);
    }
}

void LzhAdaptiveCode::startPositions() {
    // While the root itself is the only leaf, walk() gives position code 0 without taking a bit.
    m_frequency[PositionRoot] = 1;
    m_child[PositionRoot] = ~Symbols;
    m_leaf[Symbols] = PositionRoot;
    m_block[PositionRoot] = newBlock(PositionRoot);
    m_lastPosition = PositionRoot;
    m_positionTotal = 0;
    m_nextPosition = 64;
}

// Gives the number of the symbol at the end of the next code.
unsigned LzhAdaptiveCode::walk(int root) {
    int node = m_child[root];
    while (node > 0) node = m_child[node - static_cast<int>(m_bits->take(1))];
    return static_cast<unsigned>(~node);
}

int LzhAdaptiveCode::increment(int node) {
    const int own = m_block[node], first = m_edge[own];
    const bool isAlone = first == node && m_block[node + 1] != own;
    if (first != node) {  // the first of its equals takes its place, so that the order holds
        const int a = m_child[node], b = m_child[first];
        m_child[node] = b;
        m_child[first] = a;
        const auto moved = [this](int below, int to) {
            if (below >= 0)
                m_parent[below] = m_parent[below - 1] = to;
            else
                m_leaf[~below] = to;
        };
        moved(a, first);
        moved(b, node);
        node = first;
    }
    // The node leaves its block at the front, so the edge moves one back. A node that was alone
    // keeps its number, or returns it when it joins the block in front.
    if (!isAlone) ++m_edge[own];
    ++m_frequency[node];
    const bool joins = node > 0 && m_frequency[node] == m_frequency[node - 1];
    if (isAlone && joins) m_stock[--m_available] = own;
    if (joins)
        m_block[node] = m_block[node - 1];
    else if (!isAlone)
        m_block[node] = newBlock(node);
    return m_parent[node];
}

// Halves all frequencies and makes the tree again from its leaves.
void LzhAdaptiveCode::rebuild(int begin, int end) {
    int leaves = begin;
    for (int i = begin; i < end; ++i) {
        if (m_child[i] < 0) {
            // Rounding up keeps a counted leaf at 1 or more.
            m_frequency[leaves] = (m_frequency[i] + 1) / 2;
            m_child[leaves++] = m_child[i];
        }
        if (m_edge[m_block[i]] == i) m_stock[--m_available] = m_block[i];
    }
    int from = leaves - 1, to = end - 1;
    const auto moveLeaf = [&] {
        m_frequency[to] = m_frequency[from];
        m_child[to--] = m_child[from--];
    };
    // Fills the nodes from the rear and puts each parent in front of all leaves that are not more
    // frequent. Frequencies 5 3 2 1 become 3 2 1 1: the last pair gives a parent of 2, which goes
    // before the leaf of 2, then follow 4 and the root with 7. The order is 7 4 3 2 2 1 1.
    for (int below = end - 2; to >= begin; below -= 2) {
        while (to >= below) moveLeaf();
        const int sum = m_frequency[below] + m_frequency[below + 1];
        int place = begin;
        while (sum < m_frequency[place]) ++place;
        while (from >= place) moveLeaf();
        m_frequency[to] = sum;
        m_child[to--] = below + 1;
    }
    int last = 0, number = 0;
    for (int i = begin; i < end; ++i) {
        if (m_child[i] < 0)
            m_leaf[~m_child[i]] = i;
        else
            m_parent[m_child[i]] = m_parent[m_child[i] - 1] = i;
        if (m_frequency[i] != last) number = newBlock(i);
        last = m_frequency[i];
        m_block[i] = number;
    }
}

void LzhAdaptiveCode::countCharacter(int symbol) {
    if (m_frequency[0] == fullFrequency) rebuild(0, m_symbols * 2 - 1);
    // The loop below stops at the root, so it is counted here. It starts at the number of symbols:
    // with 314, the first halving comes after 32454 of them.
    ++m_frequency[0];
    int node = m_leaf[symbol];
    do node = increment(node);
    while (node != 0);
}

int LzhAdaptiveCode::item() {
    const int symbol = static_cast<int>(walk(0));
    countCharacter(symbol);
    return symbol == m_escape ? symbol + static_cast<int>(m_bits->take(8)) : symbol;
}

void LzhAdaptiveCode::countPosition(int code) {
    if (m_positionTotal == fullFrequency) {
        rebuild(PositionRoot, m_lastPosition + 1);
        m_positionTotal = m_frequency[PositionRoot];
        // No node below can reach this value, so increment() never joins one to the root's block.
        // The true total is in m_positionTotal.
        m_frequency[PositionRoot] = rootFrequency;
    }
    for (int node = m_leaf[Symbols + code]; node != PositionRoot;) node = increment(node);
    ++m_positionTotal;
}

void LzhAdaptiveCode::addPosition(int code) {
    // The last node is a leaf, since children stand behind their parents. It becomes the parent of
    // its old self and the new code, which begins at 0 so that the sum holds until countPosition()
    // raises it.
    const int old = m_lastPosition + 1, added = old + 1;
    m_child[old] = m_child[m_lastPosition];
    m_leaf[~m_child[old]] = old;
    m_child[added] = ~(Symbols + code);
    m_child[m_lastPosition] = added;
    m_frequency[old] = m_frequency[m_lastPosition];
    m_frequency[added] = 0;
    m_block[old] = m_block[m_lastPosition];
    if (m_lastPosition == PositionRoot) {
        m_frequency[PositionRoot] = rootFrequency;
        ++m_edge[m_block[PositionRoot]];
    }
    m_parent[old] = m_parent[added] = m_lastPosition;
    m_block[added] = newBlock(added);
    m_leaf[Symbols + code] = m_lastPosition = added;
    countPosition(code);
}

size_t LzhAdaptiveCode::position() {
    if (!m_isLh2) {
        m_bits->fill();
        const size_t code = m_fixedPositions.read(*m_bits);
        return code << 6 | m_bits->take(6);
    }
    constexpr uint64_t dictionary = 8192;
    // A code joins the tree only when the output is long enough to need it: at 200 bytes there are
    // codes 0 to 3. Code 127 is the last.
    while (m_window->produced() > m_nextPosition) {
        addPosition(static_cast<int>(m_nextPosition / 64));
        m_nextPosition += 64;
        if (m_nextPosition >= dictionary) m_nextPosition = UINT64_MAX;
    }
    const size_t code = walk(PositionRoot) - Symbols;
    countPosition(static_cast<int>(code));
    return code << 6 | m_bits->take(6);
}
