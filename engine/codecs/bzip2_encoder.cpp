#include <bzlib.h>

#include <algorithm>
#include <bit>
#include <new>
#include <stdexcept>
#include <utility>

#include "engine/codecs/block_packer.h"
#include "engine/codecs/bzip2_block.h"
#include "engine/codecs/coder_parts.h"

namespace {

// A whole stream of one block, for a text whose runs are counted already.
std::string packStream(std::string_view text, int level) {
    bz_stream stream{};
    if (BZ2_bzCompressInit(&stream, level, 0, 0) != BZ_OK) throw std::bad_alloc();
    const std::unique_ptr<bz_stream, decltype(&BZ2_bzCompressEnd)> ending(&stream, BZ2_bzCompressEnd);
    std::string packed(text.size() + text.size() / 50 + 1000, 0), piece(std::min(CoderPiece, 2 * text.size()), 0);
    stream.next_out = packed.data();
    stream.avail_out = static_cast<unsigned>(packed.size());
    Bzip2Runs runs{std::string(text)};
    bool works = true;
    while (works && (stream.avail_in = static_cast<unsigned>(runs.read(piece.data(), piece.size())))) {
        stream.next_in = piece.data();
        works = BZ2_bzCompress(&stream, BZ_RUN) == BZ_RUN_OK && stream.avail_in == 0;
    }
    if (!works || BZ2_bzCompress(&stream, BZ_FINISH) != BZ_STREAM_END) throw std::runtime_error("bzip2");
    packed.resize(packed.size() - stream.avail_out);
    return packed;
}

// Takes streams of one block each and writes their blocks as one stream: some readers stop behind the first.
class StreamJoiner : public ByteSink {
public:
    StreamJoiner(ByteSink& packed, int level) : packed(packed), bytes("BZh" + std::to_string(level)) {}

    bool write(std::string_view stream) override {
        constexpr uint64_t headerBits = 32, endBits = Bzip2MarkBits + 32;
        const auto crc = static_cast<uint32_t>(Bzip2BitsAt(stream, headerBits + Bzip2MarkBits, 32));
        uint64_t end = stream.size() * 8 - endBits;  // up to seven bits fill the last byte
        while (Bzip2BitsAt(stream, end, Bzip2MarkBits) != Bzip2EndMark) --end;
        for (uint64_t at = headerBits; at < end; at += 32) {
            const auto count = static_cast<unsigned>(std::min<uint64_t>(32, end - at));
            put(Bzip2BitsAt(stream, at, count), count);
        }
        streamCrc = std::rotl(streamCrc, 1) ^ crc;
        return flush();
    }
    bool finish() override {
        put(Bzip2EndMark, Bzip2MarkBits);
        put(streamCrc, 32);
        put(0, (8 - pendingBits) % 8);
        return flush() && packed.finish();
    }

private:
    void put(uint64_t value, unsigned count) {
        pending = pending << count | value;
        for (pendingBits += count; pendingBits >= 8;) bytes += static_cast<char>(pending >> (pendingBits -= 8));
    }
    bool flush() { return packed.write(std::exchange(bytes, {})); }

    ByteSink& packed;
    std::string bytes;
    uint64_t pending = 0;
    unsigned pendingBits = 0;
    uint32_t streamCrc = 0;
};

// The size of a block counts after runs of equal bytes were shortened, so they are shortened here to fill each block.
class Bzip2Encoder : public ByteSink {
public:
    Bzip2Encoder(ByteSink& packed, int level, unsigned threads)
        : full(static_cast<size_t>(level) * Bzip2LevelSize - reserve),
          joiner(packed, level),
          blocks(joiner, full, threads, [level](std::string_view block) { return packStream(block, level); }) {}

    bool write(std::string_view bytes) override {
        while (!bytes.empty()) {
            bytes.remove_prefix(shorten(bytes));
            if (text.size() >= full && !endBlock()) return false;
        }
        return true;
    }
    bool finish() override { return (text.empty() || endBlock()) && blocks.finish() && joiner.finish(); }

private:
    static constexpr size_t reserve = 30;  // libbz2 ends a block 19 bytes early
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
