/*
 * Shows a disk image with some of its blocks replaced, while the image itself stays as it is. A
 * read first takes the bytes from the image and then lays the replacements over them in the
 * caller's buffer. The reader keeps no position of its own but uses that of the image, so whoever
 * else moves the image moves this reader too.
 */
#include "engine/formats/sevenzip/other_blocks.h"

#include <algorithm>
#include <string>

#include "engine/formats/sevenzip/streams.h"

namespace sz {

namespace {

class ImageReader final : public Served<InStream> {
public:
    ImageReader(Ref<InStream> image, uint64_t blockSize, OtherBlocks others)
        : m_image(std::move(image)), m_blockSize(blockSize), m_others(std::move(others)) {}

    Result Read(void* data, uint32_t size, uint32_t* processed) override {
        uint64_t at = 0;
        uint32_t got = 0;
        Result result = m_image->Seek(0, SEEK_CUR, &at);
        if (result == Ok) result = m_image->Read(data, size, &got);
        if (processed) *processed = got;
        const uint64_t end = at + got;
        bool hasMoved = false;
        // The search starts with the block that holds `at`, as a read may begin in its middle.
        // With blocks of 1024, a read of 1000 bytes at 1500 takes 548 bytes of block 1 from its
        // offset 476, then 452 of block 2.
        for (auto other = m_others.lower_bound(at / m_blockSize);
             other != m_others.end() && other->first * m_blockSize < end; ++other) {
            const uint64_t start = other->first * m_blockSize;
            const std::string block = contents(other->second);
            const uint64_t from = std::max(at, start), to = std::min(end, start + block.size());
            if (from < to) block.copy(static_cast<char*>(data) + (from - at), to - from, from - start);
            hasMoved = true;
        }
        // `contents` may read elsewhere in the image, so the position goes back to the end of this
        // read; otherwise the next one would start at the wrong place.
        if (hasMoved && result == Ok) result = m_image->Seek(static_cast<int64_t>(end), SEEK_SET, nullptr);
        return result;
    }
    Result Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
        return m_image->Seek(offset, origin, position);
    }

private:
    // Bytes held in memory come first; without them and without `from` the block is all zeros. A
    // block taken from elsewhere is read straight from the image, so replacements do not apply to
    // it in turn.
    std::string contents(const OtherBlock& block) const {
        if (!block.bytes.empty()) return block.bytes;
        if (!block.from) return std::string(m_blockSize, '\0');
        std::string bytes = BytesAt(*m_image.get(), *block.from * m_blockSize, m_blockSize);
        constexpr std::string_view mark = "\xC0\x3B\x39\x98";
        if (block.lacksMark && bytes.size() >= mark.size()) bytes.replace(0, mark.size(), mark);
        return bytes;
    }

    const Ref<InStream> m_image;
    const uint64_t m_blockSize;
    const OtherBlocks m_others;
};

}  // namespace

Ref<InStream> WithOtherBlocks(const Ref<InStream>& image, uint64_t blockSize, OtherBlocks others) {
    image->Seek(0, SEEK_SET, nullptr);
    if (others.empty()) return image;
    return Ref<InStream>(make<ImageReader>(image, blockSize, std::move(others)).get());
}

}  // namespace sz
