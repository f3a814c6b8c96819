/*
 * Packs text into a single bzip2 stream while blocks are compressed apart from each other.
 * Bzip2Encoder shortens runs until a block is full and gives it to a BlockPacker, which applies
 * PackBzip2Block and passes the results to StreamJoiner. That one shifts them together, since a
 * block may end within a byte, and keeps the sum of the whole stream. Blocks must reach it in the
 * order of the text, as both the bits and the sum depend on it.
 */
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
    StreamJoiner(ByteSink& packed, int level) : m_packed(packed) {
        for (const char letter : "BZh" + std::to_string(level)) m_bits.put(static_cast<uint8_t>(letter), 8);
    }

    bool write(std::string_view block) override {
        const uint64_t end = Bzip2BitsOfBlock(block);
        for (uint64_t at = 0; at < end; at += 32) {
            const auto count = static_cast<unsigned>(std::min<uint64_t>(32, end - at));
            m_bits.put(static_cast<uint32_t>(Bzip2BitsAt(block, at, count)), count);
        }
        // The block's own sum stands right behind its mark. Turning the stream's sum by one bit
        // before mixing it in makes the order of blocks count.
        m_streamCrc = std::rotl(m_streamCrc, 1) ^ static_cast<uint32_t>(Bzip2BitsAt(block, Bzip2MarkBits, 32));
        // Up to seven bits stay in the writer and begin the next block's first byte.
        return m_packed.write(m_bits.takeBytes());
    }
    bool finish() override {
        m_bits.putMark(Bzip2EndMark);
        m_bits.put(m_streamCrc, 32);
        // Without these zeros takeBytes() would leave the last bits behind.
        m_bits.fillByte();
        return m_packed.write(m_bits.takeBytes()) && m_packed.finish();
    }

private:
    ByteSink& m_packed;
    Bzip2BitWriter m_bits;
    uint32_t m_streamCrc = 0;
};

// The size of a block counts after runs of equal bytes were shortened, so they are shortened here to fill each block.
class Bzip2Encoder : public ByteSink {
public:
    Bzip2Encoder(ByteSink& packed, int level, unsigned threads)
        : m_full(static_cast<size_t>(level) * Bzip2LevelSize - reserve),
          m_joiner(packed, level),
          m_blocks(m_joiner, m_full, threads, PackBzip2Block) {}

    bool write(std::string_view bytes) override {
        while (!bytes.empty()) {
            bytes.remove_prefix(shorten(bytes));
            if (m_text.size() >= m_full && !endBlock()) return false;
        }
        return true;
    }
    // The order matters: the last block, then all that is still being packed, then the end mark
    // and sum. Empty text gives a header followed by these two.
    bool finish() override { return (m_text.empty() || endBlock()) && m_blocks.finish() && m_joiner.finish(); }

private:
    static constexpr size_t reserve = 30;  // the last run may reach beyond a full block
    static constexpr unsigned shortestRun = 4, longestRun = 255;

    // Gives how many of the bytes the block took.
    size_t shorten(std::string_view bytes) {
        // The block must not be full yet; then at least one byte is taken, and write() gets on.
        const size_t begin = m_text.size();
        // Four equal bytes become five, hence a quarter more. The last step may write a byte and
        // its count, one beyond `m_full`.
        m_text.resize(std::min(m_full + 2, begin + bytes.size() + bytes.size() / shortestRun + 2));
        char *out = m_text.data() + begin, *const end = m_text.data() + m_full;
        size_t at = 0;
        unsigned same = m_run;
        for (char before = m_last; at < bytes.size() && out < end; before = bytes[at++]) {
            // After 255 equal bytes a new run begins. In a new block `m_run` is 0, so the first
            // byte counts as 1 whatever `m_last` holds.
            same = bytes[at] == before && same < longestRun ? same + 1 : 1;
            if (same > shortestRun) {
                out[-1] = static_cast<char>(same - shortestRun);
                continue;
            }
            *out++ = bytes[at];
            // Four equal bytes need a count even if no more follow: "aaaa" becomes "aaaa" and 0,
            // and with three more "a" the 0 grows to 3.
            if (same == shortestRun) *out++ = 0;
        }
        m_run = same;
        m_last = bytes[at - 1];
        m_text.resize(static_cast<size_t>(out - m_text.data()));
        return at;
    }
    bool endBlock() {
        // A run cannot go on across blocks, as each is expanded by itself.
        m_run = 0;
        return m_blocks.add(std::exchange(m_text, {}));
    }

    const size_t m_full;
    std::string m_text;
    unsigned m_run = 0;
    char m_last = 0;
    // Must stand before `m_blocks`, which writes to it, so that it is made earlier and destroyed
    // later.
    StreamJoiner m_joiner;
    BlockPacker m_blocks;
};

}  // namespace

std::unique_ptr<ByteSink> MakeBzip2Encoder(ByteSink& packed, const EncoderOptions& options) {
    return std::make_unique<Bzip2Encoder>(packed, std::clamp(options.level, 1, 9), options.threads);
}
