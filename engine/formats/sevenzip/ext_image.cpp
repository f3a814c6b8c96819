#include "engine/formats/sevenzip/ext_image.h"

#include <algorithm>
#include <string>
#include <vector>

#include "common/archives/placed_bytes.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

namespace {

struct UnwrittenBlocks {
    uint64_t blockSize = 0;
    std::vector<uint64_t> numbers;  // in order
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
    UnwrittenBlocks found{.blockSize = smallestBlock << shift, .numbers = {}};
    const uint64_t firstBlock = superblock.u32(20), blocksInGroup = std::max(superblock.u32(32), smallestGroup);
    const uint64_t told = superblock.u32(4) | (features & haveUpper ? uint64_t{superblock.u32(336)} << 32 : 0);
    uint64_t imageSize = 0;
    image.Seek(0, SEEK_END, &imageSize);
    const uint64_t blocks = std::min(told, imageSize / found.blockSize);  // a forged number would keep us busy
    uint64_t at = (firstBlock + 1) * found.blockSize;
    for (uint64_t groupStart = firstBlock; groupStart < blocks; groupStart += blocksInGroup, at += size) {
        const std::string bytes = BytesAt(image, at, size);
        const Bytes group(bytes), upper = size >= longDescriptor ? group : Bytes();
        const uint64_t bitmap = group.u32(4) | uint64_t{upper.u32(36)} << 32;
        if (bitmap == 0) break;  // the file's end, or damage
        const uint32_t free = group.u16(14) | uint32_t{upper.u16(46)} << 16;
        if (group.u16(18) & neverWritten && free == inodes) found.numbers.push_back(bitmap);
    }
    std::ranges::sort(found.numbers);
    return found;
}

class ImageReader final : public Served<InStream> {
public:
    ImageReader(Ref<InStream> image, UnwrittenBlocks unwritten)
        : m_image(std::move(image)), m_unwritten(std::move(unwritten)) {}

    Result Read(void* data, uint32_t size, uint32_t* processed) override {
        uint64_t at = 0;
        uint32_t got = 0;
        Result result = m_image->Seek(0, SEEK_CUR, &at);
        if (result == Ok) result = m_image->Read(data, size, &got);
        if (processed) *processed = got;
        const auto& [blockSize, numbers] = m_unwritten;
        const uint64_t end = at + got;
        for (auto block = std::ranges::lower_bound(numbers, at / blockSize);
             block != numbers.end() && *block < (end + blockSize - 1) / blockSize; ++block) {
            const uint64_t from = std::max(at, *block * blockSize), to = std::min(end, (*block + 1) * blockSize);
            std::fill_n(static_cast<char*>(data) + (from - at), to - from, '\0');
        }
        return result;
    }
    Result Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
        return m_image->Seek(offset, origin, position);
    }

private:
    const Ref<InStream> m_image;
    const UnwrittenBlocks m_unwritten;
};

}  // namespace

Ref<InStream> WithoutUnwrittenBitmaps(const Ref<InStream>& image) {
    UnwrittenBlocks unwritten = findUnwritten(*image.get());
    image->Seek(0, SEEK_SET, nullptr);  // where the engine begins to read
    if (unwritten.numbers.empty()) return image;
    return Ref<InStream>(make<ImageReader>(image, std::move(unwritten)).get());
}

}  // namespace sz
