#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "engine/bridge/interfaces.h"
#include "engine/bridge/objects.h"

namespace sz {

// What stands in a block in place of its own contents.
struct OtherBlock {
    std::optional<uint64_t> from;  // the block with the contents, else they are zeros or these bytes
    bool lacksMark = false;        // its first four bytes are those of a journal's own blocks, and were stored as zeros
    std::string bytes = {};
};
using OtherBlocks = std::map<uint64_t, OtherBlock>;  // by the blocks where they are read

// A disk image in which some blocks read otherwise than they are stored. The engine begins to read at its start.
Ref<InStream> WithOtherBlocks(const Ref<InStream>& image, uint64_t blockSize, OtherBlocks others);

}  // namespace sz
