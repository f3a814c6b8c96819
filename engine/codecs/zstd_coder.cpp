#include <zstd.h>
#include <zstd_errors.h>

#include <algorithm>
#include <new>

#include "common/process/parallel.h"
#include "engine/codecs/coder_parts.h"

namespace {

class ZstdDecoder : public DecoderBase {
public:
    explicit ZstdDecoder(ByteSource& packed) : DecoderBase(packed), m_decoder(ZSTD_createDCtx()) {
        if (!m_decoder) throw std::bad_alloc();
        // Archives made with the longest windows, too; the memory is taken only when they need it.
        ZSTD_DCtx_setParameter(m_decoder, ZSTD_d_windowLogMax, ZSTD_dParam_getBounds(ZSTD_d_windowLogMax).upperBound);
    }
    ~ZstdDecoder() override { ZSTD_freeDCtx(m_decoder); }

    ptrdiff_t read(char* buffer, size_t room) override {
        if (!reason.empty()) return -1;
        ZSTD_outBuffer out{buffer, room, 0};
        while (out.pos == 0) {
            if (m_expected == 0) {
                const int next = nextByte();
                if (!isMark(next)) return endBehindMember(next);
            } else if (m_in.pos == m_in.size && !m_flushing && !more()) {
                return fail(EarlyEndText);
            }
            const size_t answer = decode(out);
            if (ZSTD_isError(answer)) return fail(ZSTD_getErrorName(answer));
            m_expected = answer;
            m_flushing = m_expected && out.pos == out.size;  // more may be waiting
        }
        return static_cast<ptrdiff_t>(out.pos);
    }

private:
    // The first byte of a frame, of one in an old format, or of one that is to be skipped.
    static bool isMark(int byte) { return (byte >= 0x25 && byte <= 0x28) || (byte >= 0x50 && byte <= 0x5F); }

    bool more() {
        m_in = {input.data(), refill(), 0};
        return m_in.size > 0;
    }

    // Behind the zeros that may follow a frame; it stays in the input. Negative at the end.
    int nextByte() {
        for (; m_in.pos < m_in.size || more(); ++m_in.pos) {
            if (input[m_in.pos]) return static_cast<uint8_t>(input[m_in.pos]);
        }
        return -1;
    }

    // When the library fails, it forgets what it has given in the same call. So it gets only what it wants next. A
    // frame's beginning goes in with all that is there, which is faster for small ones, and again when that fails.
    size_t decode(ZSTD_outBuffer& out) {
        if (m_isBegin) {
            const size_t answer = ZSTD_decompressStream(m_decoder, &out, &m_in);
            m_isBegin = answer == 0;
            if (!ZSTD_isError(answer)) return answer;
            ZSTD_DCtx_reset(m_decoder, ZSTD_reset_session_only);
        }
        ZSTD_inBuffer next{m_in.src, std::min(m_in.size, m_in.pos + std::max<size_t>(m_expected, 1)), m_in.pos};
        const size_t answer = ZSTD_decompressStream(m_decoder, &out, &next);
        m_isBegin = answer == 0;
        m_in.pos = next.pos;
        return answer;
    }

    ZSTD_DCtx* m_decoder;
    ZSTD_inBuffer m_in{};
    size_t m_expected = 1;  // 0 between two frames
    bool m_flushing = false, m_isBegin = true;
};

// From level 20 on each level doubles the window, and with it the tables and the pieces of each thread.
uint64_t threadsFor(int level, unsigned wanted) {
    constexpr int firstLargeLevel = 20;
    constexpr uint64_t threadAtThatLevel = 384 << 20;
    if (level < firstLargeLevel) return wanted;
    return std::clamp<uint64_t>(EncoderMemory() / (threadAtThatLevel << (level - firstLargeLevel)), 1, wanted);
}

class ZstdEncoder : public ByteSink {
public:
    ZstdEncoder(ByteSink& packed, const EncoderOptions& options)
        : m_packed(packed), m_output(ZSTD_CStreamOutSize()), m_encoder(ZSTD_createCCtx()) {
        if (!m_encoder) throw std::bad_alloc();
        const int level = options.level < ZSTD_minCLevel() ? 1 : std::min(options.level, ZSTD_maxCLevel());
        ZSTD_CCtx_setParameter(m_encoder, ZSTD_c_compressionLevel, level);
        ZSTD_CCtx_setParameter(m_encoder, ZSTD_c_checksumFlag, 1);
        constexpr int64_t smallestForThreads = 512 * 1024;  // the library's own limit, where it knows the size
        const int64_t expected = std::max(options.size, options.expected);
        if (options.threads > 1 && (expected < 0 || expected > smallestForThreads)) {
            const unsigned workers = ThreadsToBeHad(static_cast<unsigned>(threadsFor(level, options.threads)));
            ZSTD_CCtx_setParameter(m_encoder, ZSTD_c_nbWorkers, static_cast<int>(workers));  // none: this one does it
        }
        if (options.size >= 0) ZSTD_CCtx_setPledgedSrcSize(m_encoder, static_cast<uint64_t>(options.size));
    }
    ~ZstdEncoder() override { ZSTD_freeCCtx(m_encoder); }

    bool write(std::string_view bytes) override { return run(bytes, ZSTD_e_continue); }
    bool finish() override { return run({}, ZSTD_e_end) && m_packed.finish(); }
    std::string trouble() const override { return m_reason; }

private:
    bool run(std::string_view bytes, ZSTD_EndDirective directive) {
        ZSTD_inBuffer in{bytes.data(), bytes.size(), 0};
        size_t waiting = 0;
        do {
            ZSTD_outBuffer out{m_output.data(), m_output.size(), 0};
            waiting = ZSTD_compressStream2(m_encoder, &out, &in, directive);
            if (ZSTD_getErrorCode(waiting) == ZSTD_error_memory_allocation) throw std::bad_alloc();
            if (ZSTD_isError(waiting)) {
                m_reason = ZSTD_getErrorName(waiting);
                return false;
            }
            if (out.pos && !m_packed.write({m_output.data(), out.pos})) return false;
        } while (in.pos < in.size || (directive == ZSTD_e_end && waiting));
        return true;
    }

    ByteSink& m_packed;
    std::vector<char> m_output;
    ZSTD_CCtx* m_encoder;
    std::string m_reason;
};

}  // namespace

std::unique_ptr<ByteSource> MakeZstdDecoder(ByteSource& packed) {
    return std::make_unique<ZstdDecoder>(packed);
}

std::unique_ptr<ByteSink> MakeZstdEncoder(ByteSink& packed, const EncoderOptions& options) {
    return std::make_unique<ZstdEncoder>(packed, options);
}
