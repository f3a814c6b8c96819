/*
 * Reads and writes gzip, a row of members that each have a header, Deflate data and a trailer with
 * CRC-32 and size. The decoder reads the headers itself and lets ISA-L inflate and check the rest.
 * With several threads, ParallelInflateSource inflates the first member, whose sums are then
 * checked here, and the input it leaves goes back to the ISA-L path for the members behind. The
 * encoder cuts its input into blocks that several threads can pack, and closes the joined stream
 * with an empty last block and the trailer.
 */
#include <isa-l/igzip_lib.h>

#include <algorithm>
#include <mutex>

#include "common/archives/bytes.h"
#include "common/text/texts.h"
#include "engine/codecs/block_packer.h"
#include "engine/codecs/coder_parts.h"
#include "engine/codecs/deflate.h"
#include "engine/codecs/inflate.h"
#include "engine/codecs/parallel_inflate.h"

namespace {

class GzipDecoder : public DecoderBase {
public:
    GzipDecoder(ByteSource& packed, unsigned threads) : DecoderBase(packed), m_threads(threads) {
        isal_inflate_init(&m_decoder);
        m_decoder.next_in = nullptr;
        m_decoder.avail_in = 0;
    }

    ptrdiff_t read(char* buffer, size_t room) override {
        if (!reason.empty()) return -1;
        if (!m_begun && m_threads > 1) {
            if (nextMember() < 0) return -1;
            // nextMember() has usually fetched more than the header, so the parallel source gets
            // the rest of that input first and then the packed source.
            m_begin = std::make_unique<PrefixedSource>(takeInput(), packed);
            m_together = std::make_unique<ParallelInflateSource>(*m_begin, m_threads);
        }
        if (m_together) {
            const ptrdiff_t got = readTogether(buffer, room);
            // 0 means that the first member has ended and its sums are right; the loop below goes
            // on with what follows.
            if (got != 0) return got;
        }
        const auto size = static_cast<uint32_t>(std::min<size_t>(room, 1 << 30));
        m_decoder.next_out = reinterpret_cast<uint8_t*>(buffer);
        m_decoder.avail_out = size;
        // A return of 0 would mean the end, so members without data are passed over until there is
        // at least one byte.
        while (m_decoder.avail_out == size) {
            if (m_decoder.block_state == ISAL_BLOCK_FINISH || !m_begun) {
                const ptrdiff_t more = nextMember();
                if (more <= 0) return more;
            }
            const bool ended = m_decoder.avail_in == 0 && !more();
            const int answer = isal_inflate(&m_decoder);
            const size_t given = size - m_decoder.avail_out;
            if (answer == ISAL_INCORRECT_CHECKSUM) return fail("CRC error!", given);
            if (answer != ISAL_DECOMP_OK) return fail(DamagedDataText, given);
            // Bits that were taken earlier may still give bytes after the last input.
            if (ended && m_decoder.avail_out == size && m_decoder.block_state != ISAL_BLOCK_FINISH)
                return fail(EarlyEndText);
        }
        return size - m_decoder.avail_out;
    }

private:
    std::string takeInput() {
        return {reinterpret_cast<const char*>(m_decoder.next_in), std::exchange(m_decoder.avail_in, 0)};
    }

    ptrdiff_t readTogether(char* buffer, size_t room) {
        const ptrdiff_t got = m_together->read(buffer, room);
        if (got < 0) {
            const std::string why = packed.trouble();
            return fail(!why.empty() ? why : m_together->endsEarly() ? EarlyEndText : DamagedDataText);
        }
        if (got > 0) {
            m_crc = Crc32(m_crc, {buffer, static_cast<size_t>(got)});
            m_size += static_cast<uint32_t>(got);
            return got;
        }
        // What the parallel source took but did not use comes before what m_begin still holds. The
        // trailer is at the front.
        const std::string unused = m_together->unused().append(m_begin->unread());
        m_together.reset();
        input.resize(std::max(unused.size(), CoderPiece));
        unused.copy(input.data(), unused.size());
        m_decoder.next_in = reinterpret_cast<uint8_t*>(input.data());
        m_decoder.avail_in = static_cast<uint32_t>(unused.size());
        // Makes the loop in read() look for another member instead of inflating.
        m_decoder.block_state = ISAL_BLOCK_FINISH;
        uint8_t trailer[8];
        for (uint8_t& each : trailer) {
            const int value = byte();
            if (value < 0) return fail(EarlyEndText);
            each = static_cast<uint8_t>(value);
        }
        ByteReader sums({reinterpret_cast<const char*>(trailer), sizeof trailer});
        // The trailer has the CRC first and then the size, and && keeps the two reads in that
        // order.
        return sums.u32() == m_crc && sums.u32() == m_size ? 0 : fail("CRC error!");
    }

    // Only for when avail_in is 0, since it replaces the input at hand.
    bool more() {
        m_decoder.avail_in = static_cast<uint32_t>(refill());
        m_decoder.next_in = reinterpret_cast<uint8_t*>(input.data());
        return m_decoder.avail_in > 0;
    }
    int byte() {  // -1 at the end
        if (m_decoder.avail_in == 0 && !more()) return -1;
        --m_decoder.avail_in;
        return *m_decoder.next_in++;
    }
    void skipText() {
        // Stops at the zero behind the text and also at -1, so a header that is cut off cannot
        // keep it going.
        while (byte() > 0) {
        }
    }

    // Positive when another member begins here.
    ptrdiff_t nextMember() {
        enum : uint8_t { HasSum = 2, HasExtra = 4, HasName = 8, HasComment = 16 };
        // Zeros behind a member are skipped as padding. Other bytes without a gzip mark are
        // refused here only at the very start; later they go to endBehindMember().
        int first = byte();
        while (m_begun && first == 0) first = byte();
        const int second = first == 0x1F ? byte() : -1;
        if (second != 0x8B && second != 0x9E) {  // the earliest versions wrote the other mark
            if (m_begun) return endBehindMember(first);
            return fail(first < 0 ? EarlyEndText : GetText(Str::NotRecognisedAsArchive));
        }
        const int method = byte(), flags = byte();
        if (method >= 0 && method != 8) return m_begun ? endBehindMember(method) : fail(DamagedDataText);
        if (method < 0) return fail(EarlyEndText);
        // The time in four bytes, the effort and the system, none of which is needed.
        for (int i = 0; i < 6; ++i) byte();
        if (flags & HasExtra) {
            const int low = byte(), high = byte();
            // Low 5 and high 1 make 5 + 256 = 261 bytes. If the input has ended, high is -1 and
            // `left` is negative, so nothing is skipped.
            for (int left = low + high * 256; left > 0 && byte() >= 0; --left) {
            }
        }
        if (flags & HasName) skipText();
        if (flags & HasComment) skipText();
        if (flags & HasSum) byte(), byte();
        if (m_begun) isal_inflate_reset(&m_decoder);
        // ISA-L gets the data without its header and compares the trailer itself.
        m_decoder.crc_flag = ISAL_GZIP_NO_HDR_VER;
        m_begun = true;
        return 1;
    }

    const unsigned m_threads;
    inflate_state m_decoder;
    bool m_begun = false;
    // The first member, when several threads inflate it. Later ones are often small: some tools write thousands.
    std::unique_ptr<PrefixedSource> m_begin;
    // Reads from *m_begin, so it is declared behind it and destroyed first.
    std::unique_ptr<ParallelInflateSource> m_together;
    // Sums of the first member when several threads inflate it; the size wraps at 32 bits, as in
    // the trailer.
    uint32_t m_crc = 0, m_size = 0;
};

class GzipEncoder : public ByteSink {
public:
    GzipEncoder(ByteSink& packed, const EncoderOptions& options)
        : m_packed(packed),
          m_level(std::clamp(options.level, 0, 9)),
          m_zopfli(options.zopfli),
          m_isStopped(options.isStopped),
          m_name(options.name),
          m_writeTime(options.writeTime),
          m_blocks(packed, Deflater::PartSize, options.threads,
                   [this](std::string_view block) { return pack(block); }) {}

    bool write(std::string_view bytes) override {
        if (!m_begun && !begin()) return false;
        m_crc = Crc32(m_crc, bytes);
        m_size += bytes.size();
        return m_blocks.write(bytes);
    }

    bool finish() override {
        // Input without a single byte still needs the header.
        if (!m_begun && !begin()) return false;
        if (!m_blocks.finish()) return false;
        ByteWriter end;
        // No block was packed as the last, so the stream is still open. 3 and 0 close it with 10
        // bits: one for last, two for fixed codes and seven zeros for the end of the block. The
        // size keeps its low 32 bits, so 5 GiB is written as 1 GiB.
        end.u8(3).u8(0).u32(m_crc).u32(static_cast<uint32_t>(m_size));  // an empty last block, then the trailer
        return m_packed.write(end.bytes) && m_packed.finish();
    }

private:
    std::string pack(std::string_view block) {
        std::unique_ptr<Deflater> own;
        {
            // Held only while a packer is taken or given back, so that blocks are packed side by
            // side. A new one is made only when no other is idle.
            const std::lock_guard hold(m_lock);
            if (!m_idle.empty()) {
                own = std::move(m_idle.back());
                m_idle.pop_back();
            }
        }
        if (!own) own = std::make_unique<Deflater>(m_level, m_zopfli, m_isStopped);
        // Copied before the packer goes back, because its next call, perhaps from another thread,
        // ends the life of the view.
        std::string bytes(own->part(block, false));
        const std::lock_guard hold(m_lock);
        m_idle.push_back(std::move(own));
        return bytes;
    }

    bool begin() {
        constexpr uint8_t hasName = 8, madeOnUnix = 3;
        const uint8_t effort = m_zopfli || m_level == 9 ? 2 : m_level == 1 ? 4 : 0;  // smallest, fastest, between
        const int64_t seconds = m_writeTime == NoTime ? 0 : m_writeTime / 1'000'000'000;
        ByteWriter header;
        header.u8(0x1F).u8(0x8B).u8(8).u8(m_name.empty() ? 0 : hasName);
        // 0 stands for no time in gzip, and is also written for times before 1970 or too late for
        // 32 bits.
        header.u32(seconds > 0 && seconds <= UINT32_MAX ? static_cast<uint32_t>(seconds) : 0);
        header.u8(effort).u8(madeOnUnix);
        if (!m_name.empty()) header.text(m_name).u8(0);
        // Set before the write, so that a header that failed is not written a second time.
        m_begun = true;
        return m_packed.write(header.bytes);
    }

    ByteSink& m_packed;
    const int m_level;
    const bool m_zopfli;
    const std::function<bool()> m_isStopped;
    std::string m_name;
    FileTime m_writeTime;
    uint32_t m_crc = 0;
    uint64_t m_size = 0;
    bool m_begun = false;
    std::mutex m_lock;                              // for the next one alone
    std::vector<std::unique_ptr<Deflater>> m_idle;  // each serves one block at a time
    BlockPacker m_blocks;                           // last: its threads use all of the above
};

}  // namespace

std::unique_ptr<ByteSource> MakeGzipDecoder(ByteSource& packed, unsigned threads) {
    return std::make_unique<GzipDecoder>(packed, threads);
}

std::unique_ptr<ByteSink> MakeGzipEncoder(ByteSink& packed, const EncoderOptions& options) {
    return std::make_unique<GzipEncoder>(packed, options);
}
