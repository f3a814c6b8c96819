#pragma once

#include <deque>
#include <functional>
#include <future>
#include <string>

#include "engine/codecs/stream.h"
#include "engine/codecs/task_queue.h"

// Cuts what is written into blocks, packs them side by side and writes the results in order.
class BlockPacker {
public:
    using Pack = std::function<std::string(std::string_view block)>;
    BlockPacker(ByteSink& packed, size_t blockSize, unsigned threads, Pack pack);

    bool write(std::string_view bytes);
    bool add(std::string whole);  // for a caller that cuts the blocks itself
    bool finish();

private:
    bool submit();
    bool writeFirst();

    ByteSink& m_packed;
    const size_t m_blockSize, m_most;
    Pack m_pack;
    std::string m_block;
    std::deque<std::future<std::string>> m_results;
    TaskQueue m_tasks;  // last: they use all of the above
};
