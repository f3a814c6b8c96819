#include <lzma.h>

#include <algorithm>
#include <bit>
#include <new>
#include <stdexcept>
#include <utility>

#include "common/archives/bytes.h"
#include "engine/codecs/coder_parts.h"

namespace {

constexpr uint64_t mostMemory = 1 << 30;
constexpr unsigned mostThreads = 1000;  // of the library

class LzmaDecoder : public DecoderBase {
public:
    LzmaDecoder(ByteSource& packed, bool xz, unsigned threads)
        : DecoderBase(packed), xz(xz), threads(std::clamp(threads, 1u, mostThreads)) {
        beginStream();
    }
    ~LzmaDecoder() override { lzma_end(&stream); }

    ptrdiff_t read(char* buffer, size_t room) override {
        if (!reason.empty()) return -1;
        if (ended) return 0;
        stream.next_out = reinterpret_cast<uint8_t*>(buffer);
        stream.avail_out = room;
        while (stream.avail_out == room) {
            if (isBetween) {
                const int next = nextByte();
                ended = !xz || next != firstOfMark;
                if (ended) return endBehindMember(next);
                beginStream();
            }
            if (stream.avail_in == 0) more();
            const lzma_ret answer = lzma_code(&stream, isAllRead ? LZMA_FINISH : LZMA_RUN);
            if (answer == LZMA_STREAM_END)
                isBetween = true;
            else if (answer == LZMA_MEMLIMIT_ERROR || answer == LZMA_MEM_ERROR)
                return fail("Out of memory.", room - stream.avail_out);
            else if (answer == LZMA_BUF_ERROR)
                return fail(EarlyEndText, room - stream.avail_out);
            else if (answer != LZMA_OK && answer != LZMA_UNSUPPORTED_CHECK)
                return fail(DamagedDataText, room - stream.avail_out);
        }
        return static_cast<ptrdiff_t>(room - stream.avail_out);
    }

private:
    void beginStream() {
        lzma_mt options{};
        options.flags = LZMA_TELL_UNSUPPORTED_CHECK;
        options.threads = threads;
        options.memlimit_threading = options.memlimit_stop = mostMemory;
        const lzma_ret answer = !xz           ? lzma_alone_decoder(&stream, mostMemory)
                                : threads > 1 ? lzma_stream_decoder_mt(&stream, &options)
                                              : lzma_stream_decoder(&stream, mostMemory, options.flags);
        if (answer != LZMA_OK) throw std::bad_alloc();
        isBetween = false;
    }

    bool more() {
        stream.avail_in = refill();
        stream.next_in = reinterpret_cast<const uint8_t*>(input.data());
        isAllRead = stream.avail_in == 0;
        return !isAllRead;
    }

    // Behind the zeros that may follow a stream; it stays in the input. Negative at the end.
    int nextByte() {
        while (stream.avail_in || more()) {
            if (*stream.next_in) return *stream.next_in;
            ++stream.next_in;
            --stream.avail_in;
        }
        return -1;
    }

    static constexpr int firstOfMark = 0xFD;  // of an .xz stream; the older format has none

    const bool xz;
    const unsigned threads;
    lzma_stream stream = LZMA_STREAM_INIT;
    bool isBetween = false, isAllRead = false, ended = false;
};

class LzmaEncoder : public ByteSink {
public:
    LzmaEncoder(ByteSink& packed, bool xz, const EncoderOptions& options) : packed(packed), output(CoderPiece) {
        const auto preset = static_cast<uint32_t>(std::clamp(options.level, 0, 9));
        lzma_options_lzma lzma{};
        if (lzma_lzma_preset(&lzma, preset)) throw std::runtime_error("lzma");
        // Clearing a dictionary takes longer than packing a small file.
        constexpr uint64_t smallestDictionary = 64 * 1024;
        if (options.expected >= 0) {
            const auto enough = std::bit_ceil(std::max(static_cast<uint64_t>(options.expected), smallestDictionary));
            lzma.dict_size = static_cast<uint32_t>(std::min<uint64_t>(lzma.dict_size, enough));
        }
        const lzma_ret answer = xz                  ? beginXz(options, lzma)
                                : options.size >= 0 ? beginWithSize(lzma, static_cast<uint64_t>(options.size))
                                                    : lzma_alone_encoder(&stream, &lzma);
        if (answer != LZMA_OK) throw std::bad_alloc();
    }
    ~LzmaEncoder() override { lzma_end(&stream); }

    bool write(std::string_view bytes) override {
        stream.next_in = reinterpret_cast<const uint8_t*>(bytes.data());
        stream.avail_in = bytes.size();
        while (stream.avail_in) {
            if (!code(LZMA_RUN)) return false;
        }
        return true;
    }
    bool finish() override {
        while (!ended) {
            if (!code(LZMA_FINISH)) return false;
        }
        return packed.finish();
    }

private:
    // Smaller blocks than usual when that gives every thread one.
    lzma_ret beginXz(const EncoderOptions& options, lzma_options_lzma& lzma) {
        const lzma_filter filters[] = {{LZMA_FILTER_LZMA2, &lzma}, {LZMA_VLI_UNKNOWN, nullptr}};
        lzma_mt settings{};
        settings.threads = std::clamp(options.threads, 1u, mostThreads);
        settings.filters = filters;
        settings.check = LZMA_CHECK_CRC32;
        settings.timeout = 200;  // milliseconds without output; then the sink may still say that it wants no more
        const uint64_t smallest = std::max<uint64_t>(lzma.dict_size, 1 << 20);
        const bool isOneBlock = options.expected >= 0 && static_cast<uint64_t>(options.expected) <= smallest;
        if (isOneBlock) return lzma_stream_encoder(&stream, filters, settings.check);
        const uint64_t share =
            options.expected > 0 ? static_cast<uint64_t>(options.expected) / settings.threads + 1 : 3 * smallest;
        settings.block_size = std::clamp(share, smallest, 3 * smallest);
        while (settings.threads > 1 && lzma_stream_encoder_mt_memusage(&settings) > EncoderMemory()) --settings.threads;
        return lzma_stream_encoder_mt(&stream, &settings);
    }

    // The header names the size and no end mark follows the data.
    lzma_ret beginWithSize(lzma_options_lzma& lzma, uint64_t size) {
        lzma_set_ext_size(lzma, size);
        ByteWriter header;
        header.u8(static_cast<uint8_t>((lzma.pb * 5 + lzma.lp) * 9 + lzma.lc)).u32(lzma.dict_size).u64(size);
        start = std::move(header.bytes);
        const lzma_filter filters[] = {{LZMA_FILTER_LZMA1EXT, &lzma}, {LZMA_VLI_UNKNOWN, nullptr}};
        return lzma_raw_encoder(&stream, filters);
    }

    bool code(lzma_action action) {
        if (!start.empty() && !packed.write(std::exchange(start, {}))) return false;
        stream.next_out = reinterpret_cast<uint8_t*>(output.data());
        stream.avail_out = output.size();
        const lzma_ret answer = lzma_code(&stream, action);
        ended = answer == LZMA_STREAM_END;
        return (answer == LZMA_OK || ended) && packed.write({output.data(), output.size() - stream.avail_out});
    }

    ByteSink& packed;
    std::vector<char> output;
    std::string start;
    lzma_stream stream = LZMA_STREAM_INIT;
    bool ended = false;
};

}  // namespace

std::unique_ptr<ByteSource> MakeLzmaDecoder(ByteSource& packed, bool xz, unsigned threads) {
    return std::make_unique<LzmaDecoder>(packed, xz, threads);
}

std::unique_ptr<ByteSink> MakeLzmaEncoder(ByteSink& packed, bool xz, const EncoderOptions& options) {
    return std::make_unique<LzmaEncoder>(packed, xz, options);
}
