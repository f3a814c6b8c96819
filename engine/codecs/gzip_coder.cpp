#include <isa-l/igzip_lib.h>
#include <zlib.h>
#include <zopfli/deflate.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <stdexcept>

#include "engine/codecs/block_packer.h"
#include "engine/codecs/bytes.h"
#include "engine/codecs/coder_parts.h"
#include "engine/codecs/inflate.h"

namespace {

constexpr size_t window = 32 * 1024;

class GzipDecoder : public DecoderBase {
public:
    explicit GzipDecoder(ByteSource& packed) : DecoderBase(packed) {
        isal_inflate_init(&decoder);
        decoder.next_in = nullptr;
        decoder.avail_in = 0;
    }

    ptrdiff_t read(char* buffer, size_t room) override {
        const auto size = static_cast<uint32_t>(std::min<size_t>(room, 1 << 30));
        decoder.next_out = reinterpret_cast<uint8_t*>(buffer);
        decoder.avail_out = size;
        while (decoder.avail_out == size) {
            if (decoder.block_state == ISAL_BLOCK_FINISH || !begun) {
                const ptrdiff_t more = nextMember();
                if (more <= 0) return more;
            }
            const bool ended = decoder.avail_in == 0 && !more();
            if (!reason.empty()) return -1;
            const int answer = isal_inflate(&decoder);
            if (answer == ISAL_INCORRECT_CHECKSUM) return fail("CRC error!");
            if (answer != ISAL_DECOMP_OK) return fail(DamagedDataText);
            // Bits that were taken earlier may still give bytes after the last input.
            if (ended && decoder.avail_out == size && decoder.block_state != ISAL_BLOCK_FINISH)
                return fail(EarlyEndText);
        }
        return size - decoder.avail_out;
    }

private:
    bool more() {
        const ptrdiff_t got = refill();
        decoder.next_in = reinterpret_cast<uint8_t*>(input.data());
        decoder.avail_in = got > 0 ? static_cast<uint32_t>(got) : 0;
        return got > 0;
    }
    int byte() {  // -1 at the end
        if (decoder.avail_in == 0 && !more()) return -1;
        --decoder.avail_in;
        return *decoder.next_in++;
    }
    void skipText() {
        while (byte() > 0) {
        }
    }

    // Positive when another member begins here. Other bytes behind the last one are padding.
    ptrdiff_t nextMember() {
        enum : uint8_t { HasSum = 2, HasExtra = 4, HasName = 8, HasComment = 16 };
        const int first = byte(), second = first == 0x1F ? byte() : -1;
        if (!reason.empty()) return -1;
        if (second != 0x8B && second != 0x9E) {  // the earliest versions wrote the other mark
            return begun ? 0 : fail(first < 0 ? EarlyEndText : DamagedDataText);
        }
        const int method = byte(), flags = byte();
        if (method != 8) return fail(method < 0 ? EarlyEndText : DamagedDataText);
        for (int i = 0; i < 6; ++i) byte();
        if (flags & HasExtra) {
            const int low = byte(), high = byte();
            for (int left = low + high * 256; left > 0 && byte() >= 0; --left) {
            }
        }
        if (flags & HasName) skipText();
        if (flags & HasComment) skipText();
        if (flags & HasSum) byte(), byte();
        if (begun) isal_inflate_reset(&decoder);
        decoder.crc_flag = ISAL_GZIP_NO_HDR_VER;
        begun = true;
        return 1;
    }

    inflate_state decoder;
    bool begun = false;
};

// A stretch of Deflate data that ends on a whole byte and is not the last.
std::string deflateBlock(std::string_view before, std::string_view block, int level) {
    z_stream stream{};
    if (deflateInit2(&stream, level, Z_DEFLATED, -MAX_WBITS, 9, Z_DEFAULT_STRATEGY) != Z_OK) throw std::bad_alloc();
    std::string packed(deflateBound(&stream, block.size()) + 16, 0);
    if (!before.empty()) {
        deflateSetDictionary(&stream, reinterpret_cast<const Bytef*>(before.data()), static_cast<uInt>(before.size()));
    }
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(block.data()));
    stream.avail_in = static_cast<uInt>(block.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    const int answer = deflate(&stream, Z_SYNC_FLUSH);
    packed.resize(packed.size() - stream.avail_out);
    const bool whole = answer == Z_OK && stream.avail_in == 0 && stream.avail_out > 0;
    deflateEnd(&stream);
    if (!whole) throw std::runtime_error("deflate");
    return packed;
}

std::string zopfliBlock(std::string_view before, std::string_view block) {
    ZopfliOptions options;
    ZopfliInitOptions(&options);
    const std::string whole = std::string(before).append(block);
    unsigned char bit = 0, *bytes = nullptr;
    size_t size = 0;
    ZopfliDeflatePart(&options, 2, 0, reinterpret_cast<const unsigned char*>(whole.data()), before.size(), whole.size(),
                      &bit, &bytes, &size);
    std::string packed(reinterpret_cast<const char*>(bytes), size);
    free(bytes);
    if (bit == 0 || bit > 5) packed += '\0';  // room for the three bits of an empty stored block
    return packed.append("\0\0\xFF\xFF", 4);
}

class GzipEncoder : public ByteSink {
public:
    GzipEncoder(ByteSink& packed, const EncoderOptions& options)
        : packed(packed),
          blocks(packed, options.zopfli ? 1024 * 1024 : 512 * 1024, window, options.threads,
                 [zopfli = options.zopfli, level = std::clamp(options.level, 0, 9)](std::string_view before,
                                                                                    std::string_view block) {
                     return zopfli ? zopfliBlock(before, block) : deflateBlock(before, block, level);
                 }),
          name(options.name),
          writeTime(options.writeTime) {}

    bool write(std::string_view bytes) override {
        if (!begun && !begin()) return false;
        crc = Crc32(crc, bytes);
        size += bytes.size();
        return blocks.write(bytes);
    }

    bool finish() override {
        if (!begun && !begin()) return false;
        if (!blocks.finish()) return false;
        ByteWriter end;
        end.u8(3).u8(0).u32(crc).u32(static_cast<uint32_t>(size));  // an empty last block, then the trailer
        return packed.write(end.bytes) && packed.finish();
    }

private:
    bool begin() {
        constexpr uint8_t hasName = 8, madeOnUnix = 3;
        const int64_t seconds = writeTime == NoTime ? 0 : writeTime / 1'000'000'000;
        ByteWriter header;
        header.u8(0x1F).u8(0x8B).u8(8).u8(name.empty() ? 0 : hasName);
        header.u32(seconds > 0 && seconds <= UINT32_MAX ? static_cast<uint32_t>(seconds) : 0).u8(2).u8(madeOnUnix);
        if (!name.empty()) header.text(name).u8(0);
        begun = true;
        return packed.write(header.bytes);
    }

    ByteSink& packed;
    BlockPacker blocks;
    std::string name;
    FileTime writeTime;
    uint32_t crc = 0;
    uint64_t size = 0;
    bool begun = false;
};

}  // namespace

std::unique_ptr<ByteSource> MakeGzipDecoder(ByteSource& packed) {
    return std::make_unique<GzipDecoder>(packed);
}

std::unique_ptr<ByteSink> MakeGzipEncoder(ByteSink& packed, const EncoderOptions& options) {
    return std::make_unique<GzipEncoder>(packed, options);
}
