#include "engine/codecs/block_packer.h"

#include <algorithm>
#include <memory>
#include <utility>

BlockPacker::BlockPacker(ByteSink& packed, size_t blockSize, unsigned threads, Pack pack)
    : packed(packed), blockSize(blockSize), most(3 * std::max(threads, 1u)), pack(std::move(pack)), tasks(threads) {}

bool BlockPacker::write(std::string_view bytes) {
    while (!bytes.empty()) {
        const std::string_view part = bytes.substr(0, blockSize - block.size());
        block += part;
        bytes.remove_prefix(part.size());
        if (block.size() == blockSize && !submit()) return false;
    }
    return true;
}

bool BlockPacker::submit() {
    const bool added = add(std::exchange(block, {}));
    block.reserve(blockSize);
    return added;
}

bool BlockPacker::add(std::string whole) {
    if (results.size() >= most && !writeFirst()) return false;
    results.push_back(tasks.ask([this, whole = std::move(whole)] { return pack(whole); }));
    return true;
}

bool BlockPacker::writeFirst() {
    const std::string bytes = results.front().get();
    results.pop_front();
    return packed.write(bytes);
}

bool BlockPacker::finish() {
    if (!block.empty() && !submit()) return false;
    while (!results.empty()) {
        if (!writeFirst()) return false;
    }
    return true;
}
