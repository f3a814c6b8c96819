#include "engine/formats/lzh/adaptive_code.h"

#include <numeric>

#include "engine/formats/lzh/block_code.h"

namespace {

constexpr int fullFrequency = 0x8000, rootFrequency = 0xFFFF;

}  // namespace

void LzhAdaptiveCode::start(LzhBits& source, const LzhWindow& produced, bool lh2) {
    bits = &source;
    window = &produced;
    isLh2 = lh2;
    symbols = isLh2 ? 286 : Symbols;
    escape = isLh2 ? symbols - 1 : 512;  // 512: there is none
    startCharacters();
    if (isLh2)
        startPositions();
    else
        fixedPositions.build(LzhFixedLengths<64>(3, {1, 4, 12, 24, 48}));
}

int LzhAdaptiveCode::newBlock(int edgeNode) {
    const int number = stock[available++];
    edge[number] = edgeNode;
    return number;
}

void LzhAdaptiveCode::startCharacters() {
    frequency.fill(0);
    child.fill(0);
    parent.fill(0);
    block.fill(0);
    edge.fill(0);
    std::iota(stock.begin(), stock.end(), 0);
    int node = symbols * 2 - 2;
    for (int symbol = 0; symbol < symbols; ++symbol, --node) {
        frequency[node] = 1;
        child[node] = ~symbol;
        leaf[symbol] = node;
        block[node] = 1;
    }
    available = 2;
    edge[1] = symbols - 1;
    for (int below = symbols * 2 - 2; node >= 0; --node, below -= 2) {
        frequency[node] = frequency[below] + frequency[below - 1];
        child[node] = below;
        parent[below] = parent[below - 1] = node;
        if (frequency[node] == frequency[node + 1])
            edge[block[node] = block[node + 1]] = node;
        else
            block[node] = newBlock(node);
    }
}

void LzhAdaptiveCode::startPositions() {
    frequency[PositionRoot] = 1;
    child[PositionRoot] = ~Symbols;
    leaf[Symbols] = PositionRoot;
    block[PositionRoot] = newBlock(PositionRoot);
    lastPosition = PositionRoot;
    positionTotal = 0;
    nextPosition = 64;
}

// Gives the number of the symbol at the end of the next code.
unsigned LzhAdaptiveCode::walk(int root) {
    int node = child[root];
    while (node > 0) node = child[node - static_cast<int>(bits->take(1))];
    return static_cast<unsigned>(~node);
}

int LzhAdaptiveCode::increment(int node) {
    const int own = block[node], first = edge[own];
    const bool isAlone = first == node && block[node + 1] != own;
    if (first != node) {  // the first of its equals takes its place, so that the order holds
        const int a = child[node], b = child[first];
        child[node] = b;
        child[first] = a;
        const auto moved = [this](int below, int to) {
            if (below >= 0)
                parent[below] = parent[below - 1] = to;
            else
                leaf[~below] = to;
        };
        moved(a, first);
        moved(b, node);
        node = first;
    }
    if (!isAlone) ++edge[own];
    ++frequency[node];
    const bool joins = node > 0 && frequency[node] == frequency[node - 1];
    if (isAlone && joins) stock[--available] = own;
    if (joins)
        block[node] = block[node - 1];
    else if (!isAlone)
        block[node] = newBlock(node);
    return parent[node];
}

// Halves all frequencies and makes the tree again from its leaves.
void LzhAdaptiveCode::rebuild(int begin, int end) {
    int leaves = begin;
    for (int i = begin; i < end; ++i) {
        if (child[i] < 0) {
            frequency[leaves] = (frequency[i] + 1) / 2;
            child[leaves++] = child[i];
        }
        if (edge[block[i]] == i) stock[--available] = block[i];
    }
    int from = leaves - 1, to = end - 1;
    const auto moveLeaf = [&] {
        frequency[to] = frequency[from];
        child[to--] = child[from--];
    };
    for (int below = end - 2; to >= begin; below -= 2) {
        while (to >= below) moveLeaf();
        const int sum = frequency[below] + frequency[below + 1];
        int place = begin;
        while (sum < frequency[place]) ++place;
        while (from >= place) moveLeaf();
        frequency[to] = sum;
        child[to--] = below + 1;
    }
    int last = 0, number = 0;
    for (int i = begin; i < end; ++i) {
        if (child[i] < 0)
            leaf[~child[i]] = i;
        else
            parent[child[i]] = parent[child[i] - 1] = i;
        if (frequency[i] != last) number = newBlock(i);
        last = frequency[i];
        block[i] = number;
    }
}

void LzhAdaptiveCode::countCharacter(int symbol) {
    if (frequency[0] == fullFrequency) rebuild(0, symbols * 2 - 1);
    ++frequency[0];
    int node = leaf[symbol];
    do node = increment(node);
    while (node != 0);
}

int LzhAdaptiveCode::item() {
    const int symbol = static_cast<int>(walk(0));
    countCharacter(symbol);
    return symbol == escape ? symbol + static_cast<int>(bits->take(8)) : symbol;
}

void LzhAdaptiveCode::countPosition(int code) {
    if (positionTotal == fullFrequency) {
        rebuild(PositionRoot, lastPosition + 1);
        positionTotal = frequency[PositionRoot];
        frequency[PositionRoot] = rootFrequency;
    }
    for (int node = leaf[Symbols + code]; node != PositionRoot;) node = increment(node);
    ++positionTotal;
}

void LzhAdaptiveCode::addPosition(int code) {
    const int old = lastPosition + 1, added = old + 1;
    child[old] = child[lastPosition];
    leaf[~child[old]] = old;
    child[added] = ~(Symbols + code);
    child[lastPosition] = added;
    frequency[old] = frequency[lastPosition];
    frequency[added] = 0;
    block[old] = block[lastPosition];
    if (lastPosition == PositionRoot) {
        frequency[PositionRoot] = rootFrequency;
        ++edge[block[PositionRoot]];
    }
    parent[old] = parent[added] = lastPosition;
    block[added] = newBlock(added);
    leaf[Symbols + code] = lastPosition = added;
    countPosition(code);
}

size_t LzhAdaptiveCode::position() {
    if (!isLh2) {
        bits->fill();
        const size_t code = fixedPositions.read(*bits);
        return code << 6 | bits->take(6);
    }
    constexpr uint64_t dictionary = 8192;
    while (window->produced() > nextPosition) {
        addPosition(static_cast<int>(nextPosition / 64));
        nextPosition += 64;
        if (nextPosition >= dictionary) nextPosition = UINT64_MAX;
    }
    const size_t code = walk(PositionRoot) - Symbols;
    countPosition(static_cast<int>(code));
    return code << 6 | bits->take(6);
}
