/*
 * Unpacks and packs LZMA data, as .xz or in the older format, by steps of liblzma's lzma_code. The
 * decoder looks at its first input before it picks one of the library's decoders, and picks again
 * for each further .xz stream. The encoder picks in its constructor; each step then fills one
 * output buffer, which goes to the sink at once. The end of the packed data comes only with
 * finish(). Each class owns its lzma_stream, which lzma_end releases.
 */
#include <lzma.h>

#include <algorithm>
#include <bit>
#include <new>
#include <stdexcept>
#include <utility>

#include "common/archives/bytes.h"
#include "common/process/parallel.h"
#include "engine/codecs/coder_parts.h"

namespace {

constexpr uint64_t memoryForThreads = 1 << 30;
constexpr unsigned mostThreads = 1000;  // of the library

class LzmaDecoder : public DecoderBase {
public:
    LzmaDecoder(ByteSource& packed, bool xz, unsigned threads)
        : DecoderBase(packed), m_xz(xz), m_threads(std::clamp(threads, 1u, mostThreads)) {}
    ~LzmaDecoder() override { lzma_end(&m_stream); }

    // Returns after the first step that gives bytes, so fewer than `room` do not mean the end; 0
    // does. Within the loop fail() also learns how many bytes this call has already written.
    ptrdiff_t read(char* buffer, size_t room) override {
        if (!reason.empty()) return -1;
        if (m_ended) return 0;
        if (!m_isBegun) begin();
        if (m_isZeroed) return fail(DamagedDataText);
        m_stream.next_out = reinterpret_cast<uint8_t*>(buffer);
        m_stream.avail_out = room;
        while (m_stream.avail_out == room) {
            // A stream has ended, perhaps in an earlier call that still had bytes to hand over.
            // Only .xz goes on here, when the next byte that is not zero begins a mark; nextByte()
            // leaves that byte for the new decoder.
            if (m_isBetween) {
                const int next = nextByte();
                m_ended = !m_xz || next != firstOfMark;
                if (m_ended) return endBehindMember(next);
                beginStream();
            }
            if (m_stream.avail_in == 0) more();
            // LZMA_FINISH tells the library that no more input comes. Without it a cut stream
            // would not be told from a slow one, and the lzip decoder, which runs through joined
            // members itself, would not report its end.
            const lzma_ret answer = lzma_code(&m_stream, m_isAllRead ? LZMA_FINISH : LZMA_RUN);
            if (answer == LZMA_STREAM_END)
                m_isBetween = true;
            else if (answer == LZMA_MEMLIMIT_ERROR || answer == LZMA_MEM_ERROR)
                return fail("Out of memory.", room - m_stream.avail_out);
            else if (answer == LZMA_BUF_ERROR)
                return fail(EarlyEndText, room - m_stream.avail_out);
            else if (answer != LZMA_OK && answer != LZMA_UNSUPPORTED_CHECK)
                return fail(DamagedDataText, room - m_stream.avail_out);
        }
        return static_cast<ptrdiff_t>(room - m_stream.avail_out);
    }

private:
    // To start threads for a small file takes longer than to unpack it.
    void begin() {
        constexpr size_t smallFile = 32 * 1024;
        m_isBegun = true;
        // more() has to come first, since startsWithZeros() and isLzip() look at what it read. An
        // empty input would pass for zeros, so it skips that test and fails in read() as one that
        // ends early.
        m_isZeroed = more() && !m_xz && startsWithZeros();
        if (m_stream.avail_in < smallFile) m_threads = 1;
        if (m_threads > 1) m_threads = ThreadsToBeHad(m_threads);
        beginStream();
    }

    void beginStream() {
        lzma_mt options{};
        options.flags = LZMA_TELL_UNSUPPORTED_CHECK;
        options.threads = m_threads;
        // Dictionaries have up to 4 GiB, of which only what is written takes memory.
        const uint64_t mostMemory = std::max(memoryForThreads, MachineMemory() / 2);
        // Beyond this the library makes do with fewer threads; beyond memlimit_stop it gives up
        // with LZMA_MEMLIMIT_ERROR. A machine with 16 GiB has its stop at 8 GiB, one with 1 GiB
        // still at 1 GiB.
        options.memlimit_threading = memoryForThreads;
        options.memlimit_stop = mostMemory;
        // isLzip() needs the beginning of the file in `input`, which holds on the first call.
        // Later calls come for .xz alone, where it is false without a look.
        const lzma_ret answer = isLzip()        ? lzma_lzip_decoder(&m_stream, mostMemory, LZMA_CONCATENATED)
                                : !m_xz         ? lzma_alone_decoder(&m_stream, mostMemory)
                                : m_threads > 1 ? lzma_stream_decoder_mt(&m_stream, &options)
                                                : lzma_stream_decoder(&m_stream, mostMemory, options.flags);
        if (answer != LZMA_OK) throw std::bad_alloc();
        m_isBetween = false;
    }

    // As a crash leaves a file. The library takes that for the header of nothing, but each header names a dictionary.
    bool startsWithZeros() const {
        constexpr size_t headerSize = 13;
        return std::string_view(input.data(), std::min(m_stream.avail_in, headerSize)).find_first_not_of('\0') ==
               std::string_view::npos;
    }

    // What lzip has packed goes by the same names: "a.tlz".
    bool isLzip() const {
        constexpr std::string_view mark = "LZIP";
        return !m_xz && std::string_view(input.data(), m_stream.avail_in).starts_with(mark);
    }

    bool more() {
        // Call this only with avail_in at 0: both fields are set anew, and input not yet decoded
        // would be lost.
        m_stream.avail_in = refill();
        m_stream.next_in = reinterpret_cast<const uint8_t*>(input.data());
        m_isAllRead = m_stream.avail_in == 0;
        return !m_isAllRead;
    }

    // Behind the zeros that may follow a stream; it stays in the input. Negative at the end.
    int nextByte() {
        while (m_stream.avail_in || more()) {
            if (*m_stream.next_in) return *m_stream.next_in;
            ++m_stream.next_in;
            --m_stream.avail_in;
        }
        return -1;
    }

    static constexpr int firstOfMark = 0xFD;  // of an .xz stream; the older format has none

    const bool m_xz;
    unsigned m_threads;
    lzma_stream m_stream = LZMA_STREAM_INIT;
    bool m_isBegun = false, m_isZeroed = false, m_isBetween = false, m_isAllRead = false, m_ended = false;
};

class LzmaEncoder : public ByteSink {
public:
    LzmaEncoder(ByteSink& packed, bool xz, const EncoderOptions& options) : m_packed(packed), m_output(CoderPiece) {
        const auto preset = static_cast<uint32_t>(std::clamp(options.level, 0, 9));
        lzma_options_lzma lzma{};
        if (lzma_lzma_preset(&lzma, preset)) throw std::runtime_error("lzma");
        // Clearing a dictionary takes longer than packing a small file.
        constexpr uint64_t smallestDictionary = 64 * 1024;
        // The dictionary shrinks to the next power of two that holds the expected bytes: 100,000
        // give 131,072, and 10 give the least, 65,536. It does not grow beyond the preset's, and a
        // negative `expected` leaves it alone.
        if (options.expected >= 0) {
            const auto enough = std::bit_ceil(std::max(static_cast<uint64_t>(options.expected), smallestDictionary));
            lzma.dict_size = static_cast<uint32_t>(std::min<uint64_t>(lzma.dict_size, enough));
        }
        // `expected` is only a hint, but `size` goes into the header, so exactly that many bytes
        // have to be written. Without a size the library's own header leaves it open and an end
        // mark closes the data.
        const lzma_ret answer = xz                  ? beginXz(options, lzma)
                                : options.size >= 0 ? beginWithSize(lzma, static_cast<uint64_t>(options.size))
                                                    : lzma_alone_encoder(&m_stream, &lzma);
        if (answer != LZMA_OK) throw std::bad_alloc();
    }
    ~LzmaEncoder() override { lzma_end(&m_stream); }

    bool write(std::string_view bytes) override {
        m_stream.next_in = reinterpret_cast<const uint8_t*>(bytes.data());
        m_stream.avail_in = bytes.size();
        while (m_stream.avail_in) {
            if (!code(LZMA_RUN)) return false;
        }
        return true;
    }
    bool finish() override {
        while (!m_ended) {
            if (!code(LZMA_FINISH)) return false;
        }
        return m_packed.finish();
    }

private:
    // Smaller blocks than usual when that gives every thread one.
    lzma_ret beginXz(const EncoderOptions& options, lzma_options_lzma& lzma) {
        const lzma_filter filters[] = {{LZMA_FILTER_LZMA2, &lzma}, {LZMA_VLI_UNKNOWN, nullptr}};
        lzma_mt settings{};
        settings.filters = filters;
        settings.check = LZMA_CHECK_CRC32;
        settings.timeout = 200;  // milliseconds without output; then the sink may still say that it wants no more
        const uint64_t smallest = std::max<uint64_t>(lzma.dict_size, 1 << 20);
        const bool isOneBlock = options.expected >= 0 && static_cast<uint64_t>(options.expected) <= smallest;
        if (!isOneBlock) settings.threads = ThreadsToBeHad(std::clamp(options.threads, 1u, mostThreads));
        if (!settings.threads) return lzma_stream_encoder(&m_stream, filters, settings.check);
        // With a dictionary of 8 MiB and 100 MiB expected, 8 threads get blocks of about 12.5 MiB.
        // For 4 threads the share would be 25 MiB and is held to 24, three dictionaries, which is
        // also the size when nothing is known.
        const uint64_t share =
            options.expected > 0 ? static_cast<uint64_t>(options.expected) / settings.threads + 1 : 3 * smallest;
        settings.block_size = std::clamp(share, smallest, 3 * smallest);
        const uint64_t mostMemory = EncoderMemory();
        while (settings.threads > 1 && lzma_stream_encoder_mt_memusage(&settings) > mostMemory) --settings.threads;
        // Even a single one keeps whole blocks, which doubles what it takes.
        if (lzma_stream_encoder_mt_memusage(&settings) > 2 * mostMemory)
            return lzma_stream_encoder(&m_stream, filters, settings.check);
        return lzma_stream_encoder_mt(&m_stream, &settings);
    }

    // The header names the size and no end mark follows the data.
    lzma_ret beginWithSize(lzma_options_lzma& lzma, uint64_t size) {
        lzma_set_ext_size(lzma, size);
        ByteWriter header;
        // The raw encoder writes no header, so it is made here and waits in m_start. With lc 3, lp
        // 0 and pb 2 the first byte is (2 * 5 + 0) * 9 + 3 = 93.
        header.u8(static_cast<uint8_t>((lzma.pb * 5 + lzma.lp) * 9 + lzma.lc)).u32(lzma.dict_size).u64(size);
        m_start = std::move(header.bytes);
        const lzma_filter filters[] = {{LZMA_FILTER_LZMA1EXT, &lzma}, {LZMA_VLI_UNKNOWN, nullptr}};
        return lzma_raw_encoder(&m_stream, filters);
    }

    bool code(lzma_action action) {
        // The exchange empties m_start, so the header goes out once, ahead of the first packed
        // bytes, even when finish() comes without any write().
        if (!m_start.empty() && !m_packed.write(std::exchange(m_start, {}))) return false;
        m_stream.next_out = reinterpret_cast<uint8_t*>(m_output.data());
        m_stream.avail_out = m_output.size();
        const lzma_ret answer = lzma_code(&m_stream, action);
        if (answer == LZMA_MEM_ERROR) throw std::bad_alloc();  // its threads get their memory late
        m_ended = answer == LZMA_STREAM_END;
        // The sink is called even if the step gave no bytes. That is how it gets to refuse more
        // after the timeout set in beginXz().
        return (answer == LZMA_OK || m_ended) &&
               m_packed.write({m_output.data(), m_output.size() - m_stream.avail_out});
    }

    ByteSink& m_packed;
    std::vector<char> m_output;
    std::string m_start;
    lzma_stream m_stream = LZMA_STREAM_INIT;
    bool m_ended = false;
};

}  // namespace

std::unique_ptr<ByteSource> MakeLzmaDecoder(ByteSource& packed, bool xz, unsigned threads) {
    return std::make_unique<LzmaDecoder>(packed, xz, threads);
}

std::unique_ptr<ByteSink> MakeLzmaEncoder(ByteSink& packed, bool xz, const EncoderOptions& options) {
    return std::make_unique<LzmaEncoder>(packed, xz, options);
}
