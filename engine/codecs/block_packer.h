#pragma once

#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <semaphore>
#include <string>

#include "engine/codecs/stream.h"

// Cuts what is written into blocks, packs them side by side and writes the results in order.
class BlockPacker {
public:
    // `before` is up to `overlap` bytes that stand before the block.
    using Pack = std::function<std::string(std::string_view before, std::string_view block)>;
    BlockPacker(ByteSink& packed, size_t blockSize, size_t overlap, unsigned threads, Pack pack);
    ~BlockPacker();

    bool write(std::string_view bytes);
    bool finish();

private:
    bool submit();
    bool writeFirst();

    ByteSink& packed;
    const size_t blockSize, overlap, most;
    Pack pack;
    std::string block;  // begins with the bytes before it
    size_t before = 0;
    std::counting_semaphore<> workers;
    std::deque<std::future<std::string>> results;
};
