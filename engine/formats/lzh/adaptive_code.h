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

    LzhBits* bits = nullptr;
    const LzhWindow* window = nullptr;
    bool isLh2 = false;
    int symbols = Symbols, escape = 0;
    std::array<int, Nodes + 1> frequency, child, parent, block;
    std::array<int, Nodes> edge, stock;   // by number of the block; free numbers
    std::array<int, Symbols + 128> leaf;  // of each symbol, positions behind characters
    int available = 0, lastPosition = 0, positionTotal = 0;
    uint64_t nextPosition = 0;
    LzhCodeTable<8, 64> fixedPositions;
};
