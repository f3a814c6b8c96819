#pragma once

#include <array>
#include <cstdint>

#include "engine/formats/lzh/bits.h"
#include "engine/formats/lzh/code_table.h"
#include "engine/formats/lzh/window.h"

// "-lh1-" and "-lh2-": Huffman codes that change with every symbol. Nodes stand in order of falling frequency; those of
// one frequency form a block, whose first node is its edge. Two trees share the nodes: characters, and positions in
// "-lh2-".
class LzhAdaptiveCode {
public:
    void start(LzhBits& bits, const LzhWindow& window, bool isLh2);
    int item();
    size_t position();
    size_t matchLength(int item) const { return static_cast<size_t>(item) - 253; }

private:
    static constexpr int Symbols = 314, PositionRoot = 2 * Symbols, Nodes = PositionRoot + 256;
    void startCharacters();
    void startPositions();
    int newBlock(int edgeNode);
    unsigned walk(int root);
    int increment(int node);
    void rebuild(int begin, int end);
    void countCharacter(int symbol);
    void countPosition(int code);
    void addPosition(int code);

    LzhBits* m_bits = nullptr;
    const LzhWindow* m_window = nullptr;
    bool m_isLh2 = false;
    int m_symbols = Symbols;
    int m_escape = 0;  // stands for all long matches of "-lh2-"; 8 bits behind it tell the length
    // The two nodes below one stand side by side. `child` is the second, to which a bit of 0 leads, or ~symbol.
    std::array<int, Nodes + 1> m_frequency, m_child, m_parent, m_block;
    std::array<int, Nodes> m_edge, m_stock;  // by number of the block; free numbers
    std::array<int, Symbols + 128> m_leaf;   // of each symbol, positions behind characters
    int m_available = 0, m_lastPosition = 0, m_positionTotal = 0;
    uint64_t m_nextPosition = 0;
    LzhCodeTable<8, 64> m_fixedPositions;
};
