#include <isa-l/igzip_lib.h>

#include <algorithm>
#include <mutex>

#include "common/archives/bytes.h"
#include "engine/codecs/block_packer.h"
#include "engine/codecs/coder_parts.h"
#include "engine/codecs/deflate.h"
#include "engine/codecs/inflate.h"
#include "engine/codecs/parallel_inflate.h"

namespace {

class GzipDecoder : public DecoderBase {
public:
    GzipDecoder(ByteSource& packed, unsigned threads) : DecoderBase(packed), threads(threads) {
        isal_inflate_init(&decoder);
        decoder.next_in = nullptr;
        decoder.avail_in = 0;
    }

    ptrdiff_t read(char* buffer, size_t room) override {
        if (!reason.empty()) return -1;
        if (!begun && threads > 1) {
            if (nextMember() < 0) return -1;
            begin = std::make_unique<PrefixedSource>(takeInput(), packed);
            together = std::make_unique<ParallelInflateSource>(*begin, threads);
        }
        if (together) {
            const ptrdiff_t got = readTogether(buffer, room);
            if (got != 0) return got;
        }
        const auto size = static_cast<uint32_t>(std::min<size_t>(room, 1 << 30));
        decoder.next_out = reinterpret_cast<uint8_t*>(buffer);
        decoder.avail_out = size;
        while (decoder.avail_out == size) {
            if (decoder.block_state == ISAL_BLOCK_FINISH || !begun) {
                const ptrdiff_t more = nextMember();
                if (more <= 0) return more;
            }
            const bool ended = decoder.avail_in == 0 && !more();
            const int answer = isal_inflate(&decoder);
            const size_t given = size - decoder.avail_out;
            if (answer == ISAL_INCORRECT_CHECKSUM) return fail("CRC error!", given);
            if (answer != ISAL_DECOMP_OK) return fail(DamagedDataText, given);
            // Bits that were taken earlier may still give bytes after the last input.
            if (ended && decoder.avail_out == size && decoder.block_state != ISAL_BLOCK_FINISH)
                return fail(EarlyEndText);
        }
        return size - decoder.avail_out;
    }

private:
    std::string takeInput() {
        return {reinterpret_cast<const char*>(decoder.next_in), std::exchange(decoder.avail_in, 0)};
    }

    ptrdiff_t readTogether(char* buffer, size_t room) {
        const ptrdiff_t got = together->read(buffer, room);
        if (got < 0) {
            const std::string why = packed.trouble();
            return fail(!why.empty() ? why : together->endsEarly() ? EarlyEndText : DamagedDataText);
        }
        if (got > 0) {
            crc = Crc32(crc, {buffer, static_cast<size_t>(got)});
            size += static_cast<uint32_t>(got);
            return got;
        }
        const std::string unused = together->unused().append(begin->unread());
        together.reset();
        input.resize(std::max(unused.size(), CoderPiece));
        unused.copy(input.data(), unused.size());
        decoder.next_in = reinterpret_cast<uint8_t*>(input.data());
        decoder.avail_in = static_cast<uint32_t>(unused.size());
        decoder.block_state = ISAL_BLOCK_FINISH;
        uint8_t trailer[8];
        for (uint8_t& each : trailer) {
            const int value = byte();
            if (value < 0) return fail(EarlyEndText);
            each = static_cast<uint8_t>(value);
        }
        ByteReader sums({reinterpret_cast<const char*>(trailer), sizeof trailer});
        return sums.u32() == crc && sums.u32() == size ? 0 : fail("CRC error!");
    }

    bool more() {
        decoder.avail_in = static_cast<uint32_t>(refill());
        decoder.next_in = reinterpret_cast<uint8_t*>(input.data());
        return decoder.avail_in > 0;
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

    // Positive when another member begins here.
    ptrdiff_t nextMember() {
        enum : uint8_t { HasSum = 2, HasExtra = 4, HasName = 8, HasComment = 16 };
        int first = byte();
        while (begun && first == 0) first = byte();
        const int second = first == 0x1F ? byte() : -1;
        if (second != 0x8B && second != 0x9E) {  // the earliest versions wrote the other mark
            return begun ? endBehindMember(first) : fail(first < 0 ? EarlyEndText : DamagedDataText);
        }
        const int method = byte(), flags = byte();
        if (method >= 0 && method != 8) return begun ? endBehindMember(method) : fail(DamagedDataText);
        if (method < 0) return fail(EarlyEndText);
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

    const unsigned threads;
    inflate_state decoder;
    bool begun = false;
    // The first member, when several threads inflate it. Later ones are often small: some tools write thousands.
    std::unique_ptr<PrefixedSource> begin;
    std::unique_ptr<ParallelInflateSource> together;
    uint32_t crc = 0, size = 0;
};

class GzipEncoder : public ByteSink {
public:
    GzipEncoder(ByteSink& packed, const EncoderOptions& options)
        : packed(packed),
          level(std::clamp(options.level, 0, 9)),
          zopfli(options.zopfli),
          isStopped(options.isStopped),
          name(options.name),
          writeTime(options.writeTime),
          blocks(packed, Deflater::PartSize, options.threads, [this](std::string_view block) { return pack(block); }) {}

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
    std::string pack(std::string_view block) {
        std::unique_ptr<Deflater> own;
        {
            const std::lock_guard hold(lock);
            if (!idle.empty()) {
                own = std::move(idle.back());
                idle.pop_back();
            }
        }
        if (!own) own = std::make_unique<Deflater>(level, zopfli, isStopped);
        std::string bytes(own->part(block, false));
        const std::lock_guard hold(lock);
        idle.push_back(std::move(own));
        return bytes;
    }

    bool begin() {
        constexpr uint8_t hasName = 8, madeOnUnix = 3;
        const uint8_t effort = zopfli || level == 9 ? 2 : level == 1 ? 4 : 0;  // smallest, fastest, between
        const int64_t seconds = writeTime == NoTime ? 0 : writeTime / 1'000'000'000;
        ByteWriter header;
        header.u8(0x1F).u8(0x8B).u8(8).u8(name.empty() ? 0 : hasName);
        header.u32(seconds > 0 && seconds <= UINT32_MAX ? static_cast<uint32_t>(seconds) : 0);
        header.u8(effort).u8(madeOnUnix);
        if (!name.empty()) header.text(name).u8(0);
        begun = true;
        return packed.write(header.bytes);
    }

    ByteSink& packed;
    const int level;
    const bool zopfli;
    const std::function<bool()> isStopped;
    std::string name;
    FileTime writeTime;
    uint32_t crc = 0;
    uint64_t size = 0;
    bool begun = false;
    std::mutex lock;
    std::vector<std::unique_ptr<Deflater>> idle;  // each serves one block at a time
    BlockPacker blocks;                           // last: its threads use all of the above
};

}  // namespace

std::unique_ptr<ByteSource> MakeGzipDecoder(ByteSource& packed, unsigned threads) {
    return std::make_unique<GzipDecoder>(packed, threads);
}

std::unique_ptr<ByteSink> MakeGzipEncoder(ByteSink& packed, const EncoderOptions& options) {
    return std::make_unique<GzipEncoder>(packed, options);
}
