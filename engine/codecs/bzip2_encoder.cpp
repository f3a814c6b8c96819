#include <algorithm>
#include <bit>
#include <utility>

#include "engine/codecs/block_packer.h"
#include "engine/codecs/bzip2_block.h"
#include "engine/codecs/bzip2_block_encoder.h"
#include "engine/codecs/coder_parts.h"

namespace {

// Takes packed blocks and writes them as one stream, bit after bit: some readers stop behind the first stream.
class StreamJoiner : public ByteSink {
public:
    StreamJoiner(ByteSink& packed, int level) : packed(packed) {
        for (const char letter : "BZh" + std::to_string(level)) bits.put(static_cast<uint8_t>(letter), 8);
    }

    bool write(std::string_view block) override {
        const uint64_t end = Bzip2BitsOfBlock(block);
        for (uint64_t at = 0; at < end; at += 32) {
            const auto count = static_cast<unsigned>(std::min<uint64_t>(32, end - at));
            bits.put(static_cast<uint32_t>(Bzip2BitsAt(block, at, count)), count);
        }
        streamCrc = std::rotl(streamCrc, 1) ^ static_cast<uint32_t>(Bzip2BitsAt(block, Bzip2MarkBits, 32));
        return packed.write(bits.takeBytes());
    }
    bool finish() override {
        bits.putMark(Bzip2EndMark);
        bits.put(streamCrc, 32);
        bits.fillByte();
        return packed.write(bits.takeBytes()) && packed.finish();
    }

private:
    ByteSink& packed;
    Bzip2BitWriter bits;
    uint32_t streamCrc = 0;
};

// The size of a block counts after runs of equal bytes were shortened, so they are shortened here to fill each block.
class Bzip2Encoder : public ByteSink {
public:
    Bzip2Encoder(ByteSink& packed, int level, unsigned threads)
        : full(static_cast<size_t>(level) * Bzip2LevelSize - reserve),
          joiner(packed, level),
          blocks(joiner, full, threads, PackBzip2Block) {}

    bool write(std::string_view bytes) override {
        while (!bytes.empty()) {
            bytes.remove_prefix(shorten(bytes));
            if (text.size() >= full && !endBlock()) return false;
        }
        return true;
    }
    bool finish() override { return (text.empty() || endBlock()) && blocks.finish() && joiner.finish(); }

private:
    static constexpr size_t reserve = 30;  // the last run may reach beyond a full block
    static constexpr unsigned shortestRun = 4, longestRun = 255;

    // Gives how many of the bytes the block took.
    size_t shorten(std::string_view bytes) {
        const size_t begin = text.size();
        text.resize(std::min(full + 2, begin + bytes.size() + bytes.size() / shortestRun + 2));
        char *out = text.data() + begin, *const end = text.data() + full;
        size_t at = 0;
        unsigned same = run;
        for (char before = last; at < bytes.size() && out < end; before = bytes[at++]) {
            same = bytes[at] == before && same < longestRun ? same + 1 : 1;
            if (same > shortestRun) {
                out[-1] = static_cast<char>(same - shortestRun);
                continue;
            }
            *out++ = bytes[at];
            if (same == shortestRun) *out++ = 0;
        }
        run = same;
        last = bytes[at - 1];
        text.resize(static_cast<size_t>(out - text.data()));
        return at;
    }
    bool endBlock() {
        run = 0;
        return blocks.add(std::exchange(text, {}));
    }

    const size_t full;
    std::string text;
    unsigned run = 0;
    char last = 0;
    StreamJoiner joiner;
    BlockPacker blocks;
};

}  // namespace

std::unique_ptr<ByteSink> MakeBzip2Encoder(ByteSink& packed, const EncoderOptions& options) {
    return std::make_unique<Bzip2Encoder>(packed, std::clamp(options.level, 1, 9), options.threads);
}
