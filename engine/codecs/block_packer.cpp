#include "engine/codecs/block_packer.h"

#include <algorithm>

BlockPacker::BlockPacker(ByteSink& packed, size_t blockSize, size_t overlap, unsigned threads, Pack pack)
    : packed(packed),
      blockSize(blockSize),
      overlap(overlap),
      most(2 * std::max(threads, 1u)),
      pack(std::move(pack)),
      workers(std::max(threads, 1u)) {}

BlockPacker::~BlockPacker() = default;  // waits for the blocks under way

bool BlockPacker::write(std::string_view bytes) {
    while (!bytes.empty()) {
        const std::string_view part = bytes.substr(0, blockSize - (block.size() - before));
        block += part;
        bytes.remove_prefix(part.size());
        if (block.size() - before == blockSize && !submit()) return false;
    }
    return true;
}

bool BlockPacker::submit() {
    if (results.size() >= most && !writeFirst()) return false;
    std::string next = block.substr(block.size() - std::min(overlap, block.size()));
    next.reserve(next.size() + blockSize);
    results.push_back(std::async(std::launch::async, [this, before = before, whole = std::move(block)] {
        workers.acquire();
        struct Leave {
            std::counting_semaphore<>& workers;
            ~Leave() { workers.release(); }
        } leave{workers};
        const std::string_view bytes = whole;
        return pack(bytes.substr(0, before), bytes.substr(before));
    }));
    block = std::move(next);
    before = block.size();
    return true;
}

bool BlockPacker::writeFirst() {
    const std::string bytes = results.front().get();
    results.pop_front();
    return packed.write(bytes);
}

bool BlockPacker::finish() {
    if (block.size() > before && !submit()) return false;
    while (!results.empty()) {
        if (!writeFirst()) return false;
    }
    return true;
}
