/*
 * Holds the results as futures in the order of their blocks, so they reach the sink in that order
 * whichever task ends first. Bytes gather until a block is full, and a full queue makes the caller
 * wait for the oldest result. finish() has to come last, as it submits the short block and empties
 * the queue.
 */
#include "engine/codecs/block_packer.h"

#include <algorithm>
#include <memory>
#include <utility>

BlockPacker::BlockPacker(ByteSink& packed, size_t blockSize, unsigned threads, Pack pack)
    : m_packed(packed),
      m_blockSize(blockSize),
      m_most(3 * std::max(threads, 1u)),
      m_pack(std::move(pack)),
      m_tasks(threads) {}

bool BlockPacker::write(std::string_view bytes) {
    while (!bytes.empty()) {
        const std::string_view part = bytes.substr(0, m_blockSize - m_block.size());
        m_block += part;
        bytes.remove_prefix(part.size());
        if (m_block.size() == m_blockSize && !submit()) return false;
    }
    return true;
}

bool BlockPacker::submit() {
    const bool added = add(std::exchange(m_block, {}));
    m_block.reserve(m_blockSize);
    return added;
}

bool BlockPacker::add(std::string whole) {
    // Bounds the memory: with 4 threads 12 results may wait, and a 13th block first has the oldest
    // written.
    if (m_results.size() >= m_most && !writeFirst()) return false;
    m_results.push_back(m_tasks.ask([this, whole = std::move(whole)] { return m_pack(whole); }));
    return true;
}

bool BlockPacker::writeFirst() {
    const std::string bytes = m_results.front().get();
    m_results.pop_front();
    return m_packed.write(bytes);
}

bool BlockPacker::finish() {
    if (!m_block.empty() && !submit()) return false;
    while (!m_results.empty()) {
        if (!writeFirst()) return false;
    }
    return true;
}
