/*
 * Finds the groups of an ext file system whose inode bitmap was never written, and has those
 * blocks read as zeros. One pass over the group descriptors gathers the places, and
 * WithOtherBlocks lays them over the image. If the superblock does not fit, the list stays empty.
 */
#include "engine/formats/sevenzip/ext_image.h"

#include <algorithm>
#include <string>

#include "common/archives/placed_bytes.h"
#include "engine/formats/sevenzip/other_blocks.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

namespace {

struct UnwrittenBlocks {
    uint64_t blockSize = 0;
    OtherBlocks zeros;
};

UnwrittenBlocks findUnwritten(InStream& image) {
    constexpr uint64_t superblockAt = 1024, smallestBlock = 1024;
    constexpr size_t superblockSize = 1024, plainDescriptor = 32, longDescriptor = 64;
    constexpr uint16_t mark = 0xEF53, neverWritten = 1;
    constexpr uint32_t haveUpper = 0x80, haveFlags = 0x410, largestShift = 6, smallestGroup = 256;
    const std::string start = BytesAt(image, superblockAt, superblockSize);
    const Bytes superblock(start);
    const uint32_t features = superblock.u32(96), shift = superblock.u32(24), inodes = superblock.u32(40);
    if (superblock.u16(56) != mark || !(superblock.u32(100) & haveFlags)) return {};
    const size_t size = features & haveUpper ? superblock.u16(254) : plainDescriptor;
    if (shift > largestShift || size < plainDescriptor) return {};
    UnwrittenBlocks found{.blockSize = smallestBlock << shift, .zeros = {}};
    // The lower limit keeps the loop's step above 0, whatever the superblock says.
    const uint64_t firstBlock = superblock.u32(20), blocksInGroup = std::max(superblock.u32(32), smallestGroup);
    const uint64_t told = superblock.u32(4) | (features & haveUpper ? uint64_t{superblock.u32(336)} << 32 : 0);
    uint64_t imageSize = 0;
    image.Seek(0, SEEK_END, &imageSize);
    const uint64_t blocks = std::min(told, imageSize / found.blockSize);  // a forged number would keep us busy
    // The descriptors follow the superblock's block. With blocks of 1024 the first block is 1 and
    // they begin at 2048, with blocks of 4096 it is 0 and they begin at 4096.
    uint64_t at = (firstBlock + 1) * found.blockSize;
    for (uint64_t groupStart = firstBlock; groupStart < blocks; groupStart += blocksInGroup, at += size) {
        const std::string bytes = BytesAt(image, at, size);
        const Bytes group(bytes), upper = size >= longDescriptor ? group : Bytes();
        const uint64_t bitmap = group.u32(4) | uint64_t{upper.u32(36)} << 32;
        if (bitmap == 0) break;  // the file's end, or damage
        const uint32_t free = group.u16(14) | uint32_t{upper.u16(46)} << 16;
        // The flag alone is not enough: the free inodes must also equal the inodes in a group, or
        // a bitmap in use would be blanked.
        if (group.u16(18) & neverWritten && free == inodes) found.zeros[bitmap] = {};
    }
    return found;
}

}  // namespace

Ref<InStream> WithoutUnwrittenBitmaps(const Ref<InStream>& image) {
    UnwrittenBlocks unwritten = findUnwritten(*image.get());
    return WithOtherBlocks(image, unwritten.blockSize, std::move(unwritten.zeros));
}

}  // namespace sz
