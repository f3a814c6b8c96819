#include "engine/codecs/block_packer.h"

#include <algorithm>
#include <memory>

BlockPacker::BlockPacker(ByteSink& packed, size_t blockSize, size_t overlap, unsigned threads, Pack pack)
    : packed(packed),
      blockSize(blockSize),
      overlap(overlap),
      most(3 * std::max(threads, 1u)),
      pack(std::move(pack)),
      tasks(threads) {}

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
    std::string next;
    next.reserve(overlap + blockSize);
    next = std::string_view(block).substr(block.size() - std::min(overlap, block.size()));
    auto work = std::make_shared<std::packaged_task<std::string()>>([this, before = before, whole = std::move(block)] {
        const std::string_view bytes = whole;
        return pack(bytes.substr(0, before), bytes.substr(before));
    });
    results.push_back(work->get_future());
    tasks.add([work] { (*work)(); });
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
