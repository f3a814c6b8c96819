/*
 * Unpacks and packs bzip2 with libbz2. The decoder refills its input when libbz2 has used up the
 * last piece and opens a new state for a stream that follows another, so joined streams come out
 * as one text. The encoder gathers bytes in a BlockPacker, has packStream make whole streams of
 * the blocks, and sends off the rest in finish().
 */
#include <bzlib.h>

#include <algorithm>
#include <stdexcept>

#include "engine/codecs/block_packer.h"
#include "engine/codecs/coder_parts.h"

namespace {

class Bzip2Decoder : public DecoderBase {
public:
    explicit Bzip2Decoder(ByteSource& packed) : DecoderBase(packed) {}
    ~Bzip2Decoder() override { BZ2_bzDecompressEnd(&stream); }

    ptrdiff_t read(char* buffer, size_t room) override {
        const auto size = static_cast<unsigned>(std::min<size_t>(room, 1 << 30));
        stream.next_out = buffer;
        stream.avail_out = size;
        // libbz2 may take input without giving text yet. Returning 0 then would look like the end,
        // so this goes on until a byte comes out.
        while (stream.avail_out == size) {
            if (stream.avail_in == 0) {
                const ptrdiff_t got = refill();
                if (got < 0) return -1;
                // The data may end between streams, but not within one or before the first, so
                // empty input is an error, too.
                if (got == 0) return inside || first ? fail(EarlyEndText) : 0;
                stream.next_in = input.data();
                stream.avail_in = static_cast<unsigned>(got);
            }
            if (!inside) {
                if (!first && *stream.next_in != 'B') return 0;  // padding behind the last stream
                // `next_in` and `avail_in` stay as they are, so a stream may begin in the middle
                // of a piece.
                if (BZ2_bzDecompressInit(&stream, 0, 0) != BZ_OK) return fail(DamagedDataText);
                inside = true;
                first = false;
            }
            const int answer = BZ2_bzDecompress(&stream);
            if (answer == BZ_STREAM_END) {
                BZ2_bzDecompressEnd(&stream);
                inside = false;
            } else if (answer != BZ_OK) {
                return fail(DamagedDataText);
            }
        }
        return size - stream.avail_out;
    }

private:
    bz_stream stream{};
    bool inside = false, first = true;
};

std::string packStream(std::string_view block, int level) {
    std::string packed(block.size() + block.size() / 50 + 1000, 0);
    // Goes in as the room and comes out as the packed length.
    auto size = static_cast<unsigned>(packed.size());
    if (BZ2_bzBuffToBuffCompress(packed.data(), &size, const_cast<char*>(block.data()),
                                 static_cast<unsigned>(block.size()), level, 0, 0) != BZ_OK) {
        throw std::runtime_error("bzip2");
    }
    packed.resize(size);
    return packed;
}

// Each block is a stream of its own; every reader takes them for one.
class Bzip2Encoder : public ByteSink {
public:
    Bzip2Encoder(ByteSink& packed, const EncoderOptions& options)
        : packed(packed),
          level(std::clamp(options.level, 1, 9)),
          blocks(packed, level * 100'000 - 1000, options.threads,
                 [this](std::string_view block) { return packStream(block, level); }) {}

    bool write(std::string_view bytes) override {
        empty &= bytes.empty();
        return blocks.write(bytes);
    }
    bool finish() override {
        // Text without a byte makes no block, yet the decoder needs a stream, so an empty one is
        // written.
        return (empty ? packed.write(packStream("", level)) : blocks.finish()) && packed.finish();
    }

private:
    ByteSink& packed;
    // Must stand before `blocks`, whose construction reads it.
    const int level;
    bool empty = true;
    BlockPacker blocks;
};

}  // namespace

std::unique_ptr<ByteSource> MakeBzip2Decoder(ByteSource& packed) {
    return std::make_unique<Bzip2Decoder>(packed);
}

std::unique_ptr<ByteSink> MakeBzip2Encoder(ByteSink& packed, const EncoderOptions& options) {
    return std::make_unique<Bzip2Encoder>(packed, options);
}
