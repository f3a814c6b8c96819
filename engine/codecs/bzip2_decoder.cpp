#include <isa-l/crc.h>

#include <algorithm>
#include <bit>
#include <deque>
#include <future>
#include <mutex>
#include <optional>

#include "engine/codecs/bzip2_block.h"
#include "engine/codecs/coder_parts.h"
#include "engine/codecs/task_queue.h"

namespace {

constexpr uint64_t nowhere = UINT64_MAX;

uint32_t crcOf(uint32_t crc, const char* bytes, size_t length) {
    return crc32_ieee(crc, reinterpret_cast<const unsigned char*>(bytes), length);
}

// Long runs make a few bytes to many, which are not kept.
uint32_t crcOfRest(uint32_t crc, Bzip2Runs runs) {
    std::array<char, 32 * 1024> piece;
    while (const size_t length = runs.read(piece.data(), piece.size())) crc = crcOf(crc, piece.data(), length);
    return crc;
}

// The first bit from `from` on where a block's mark stands. Data may hold it by chance.
uint64_t findMark(std::string_view bytes, uint64_t from) {
    // For the second and third byte that a mark touches: the bits at which it could have begun.
    static constexpr auto shifts = [] {
        std::array<std::array<uint8_t, 256>, 2> table{};
        for (unsigned shift = 0; shift < 8; ++shift) {
            table[0][Bzip2BlockMark >> (32 + shift) & 0xFF] |= static_cast<uint8_t>(1 << shift);
            table[1][Bzip2BlockMark >> (24 + shift) & 0xFF] |= static_cast<uint8_t>(1 << shift);
        }
        return table;
    }();
    for (size_t at = from / 8; at + 7 <= bytes.size(); ++at) {
        const unsigned possible =
            shifts[0][static_cast<uint8_t>(bytes[at + 1])] & shifts[1][static_cast<uint8_t>(bytes[at + 2])];
        for (unsigned left = possible; left; left &= left - 1) {
            const uint64_t bit = at * 8 + static_cast<unsigned>(std::countr_zero(left));
            if (bit >= from && Bzip2BitsAt(bytes, bit, Bzip2MarkBits) == Bzip2BlockMark) return bit;
        }
    }
    return nowhere;
}

// A block whose beginning is expanded already. Bits count from the beginning of all data.
struct Decoded {
    Bzip2Block block;
    std::string ready;
    bool isRight = false;  // its sum
};

// Threads decode what looks like blocks ahead of the one that is read. The reader goes from the end of each block to
// the next and takes what begins exactly there; anything else it decodes itself.
class Bzip2Decoder : public DecoderBase {
public:
    Bzip2Decoder(ByteSource& packed, unsigned threads) : DecoderBase(packed), m_ahead(threads > 1 ? 2 * threads : 0) {
        if (m_ahead) m_tasks.emplace(threads);
    }

    ptrdiff_t read(char* buffer, size_t room) override {
        while (reason.empty() && !m_ended && room) {
            if (m_given < m_current.ready.size()) {
                const size_t length = m_current.ready.copy(buffer, room, m_given);
                m_given += length;
                return static_cast<ptrdiff_t>(length);
            }
            if (const size_t length = m_current.block.runs.read(buffer, room)) return static_cast<ptrdiff_t>(length);
            advance();
        }
        return reason.empty() ? 0 : -1;
    }

private:
    struct Job {
        uint64_t begin;
        std::future<Decoded> result;
    };

    uint64_t knownBits() const { return (m_dropped + m_bytes.size()) * 8; }

    // False: the data ends before this bit.
    bool reach(uint64_t bit) {
        while (knownBits() < bit && !m_isAllRead) {
            const size_t got = refill();
            m_isAllRead = got == 0;
            m_bytes.append(input.data(), got);
        }
        return knownBits() >= bit;
    }

    uint64_t take(unsigned count) {
        if (!reach(m_position + count) && reason.empty()) fail(EarlyEndText);
        m_position += count;
        return Bzip2BitsAt(m_bytes, m_position - count - m_dropped * 8, count);
    }
    void damaged() {
        if (reason.empty()) fail(DamagedDataText);
    }

    void forget() {
        if (const size_t done = m_position / 8 - m_dropped; done > Bzip2LongestPacked && done > m_bytes.size() / 2) {
            m_bytes.erase(0, done);
            m_dropped += done;
        }
    }

    // Behind the zeros that may follow a stream; negative at the end.
    int nextByte() {
        while (reach(m_position + 8)) {
            if (const char byte = m_bytes[m_position / 8 - m_dropped]) return static_cast<uint8_t>(byte);
            m_position += 8;
            forget();
        }
        return -1;
    }

    void beginStream() {
        constexpr uint32_t streamMark = 'B' << 16 | 'Z' << 8 | 'h';
        if (m_position) {
            const int next = nextByte();
            m_ended = next != 'B';
            if (m_ended) {
                endBehindMember(next);
                return;
            }
        }
        const bool isStream = take(24) == streamMark;
        m_level = take(8) - '0';
        if (!isStream || m_level < 1 || m_level > 9) damaged();
    }

    void advance() {
        forget();
        if (m_level == 0) return beginStream();
        const uint64_t begin = m_position, mark = take(Bzip2MarkBits);
        if (mark == Bzip2BlockMark) return takeBlock(begin);
        if (mark != Bzip2EndMark || take(32) != m_streamCrc) return damaged();
        m_position = (m_position + 7) / 8 * 8;
        m_level = m_streamCrc = 0;
    }

    void takeBlock(uint64_t begin) {
        while (!m_jobs.empty() && m_jobs.front().begin < begin) m_jobs.pop_front();
        if (m_jobs.empty()) m_nextMark = begin;
        while (m_jobs.size() < m_ahead && m_nextMark != nowhere) startJob();
        m_current = {};
        m_given = 0;
        if (!m_jobs.empty() && m_jobs.front().begin == begin) m_current = m_jobs.front().result.get();
        if (m_current.block.state != Bzip2Block::Good) {
            reach(begin + Bzip2LongestPacked * 8);
            m_current = decode(m_bytes, m_dropped, begin);
        }
        if (m_current.block.state == Bzip2Block::Cut && reason.empty()) fail(EarlyEndText);
        if (m_current.block.state != Bzip2Block::Good || m_current.block.runs.textSize() > m_level * Bzip2LevelSize)
            return damaged();
        // Nothing of a damaged block is handed out: who reads files behind each other takes all that comes for sound.
        if (!m_current.isRight) {
            m_current = {};
            return damaged();
        }
        m_position = m_current.block.end;
        m_streamCrc = std::rotl(m_streamCrc, 1) ^ m_current.block.crc;
    }

    // Its data reaches to the next mark.
    void startJob() {
        constexpr uint64_t overlap = 64;  // bits: a mark may stand across the end of what is known
        const uint64_t begin = m_nextMark, limit = begin + Bzip2LongestPacked * 8;
        for (uint64_t from = begin + Bzip2MarkBits;
             (m_nextMark = findMark(m_bytes, from - m_dropped * 8)) == nowhere;) {
            from = std::max(from, knownBits() - overlap);
            if (from > limit || !reach(knownBits() + 1)) break;
        }
        const size_t first = begin / 8 - m_dropped, end = m_nextMark == nowhere ? m_bytes.size() : m_nextMark / 8 + 1;
        if (m_nextMark != nowhere) m_nextMark += m_dropped * 8;
        m_jobs.push_back({begin, m_tasks->ask([this, begin, own = m_bytes.substr(first, end - first)] {
                              return decode(own, begin / 8, begin);
                          })});
    }

    // `data` begins at the byte `origin`.
    Decoded decode(std::string_view data, uint64_t origin, uint64_t begin) {
        constexpr size_t mostExpanded = 2 << 20;
        std::unique_ptr<Bzip2BlockDecoder> decoder;
        if (const std::lock_guard hold(m_lock); !m_idle.empty()) {
            decoder = std::move(m_idle.back());
            m_idle.pop_back();
        }
        if (!decoder) decoder = std::make_unique<Bzip2BlockDecoder>();
        Decoded decoded{decoder->decode(data, begin - origin * 8)};
        decoded.block.end += origin * 8;
        const size_t room = std::min(mostExpanded, 2 * decoded.block.runs.textSize());
        decoded.ready.resize(room);
        decoded.ready.resize(decoded.block.runs.read(decoded.ready.data(), room));
        uint32_t crc = crcOf(0, decoded.ready.data(), decoded.ready.size());
        if (decoded.ready.size() == room) crc = crcOfRest(crc, decoded.block.runs);
        decoded.isRight = crc == decoded.block.crc;
        const std::lock_guard hold(m_lock);
        m_idle.push_back(std::move(decoder));
        return decoded;
    }

    const size_t m_ahead;
    std::string m_bytes;  // the packed data from `dropped` on
    uint64_t m_dropped = 0, m_position = 0, m_nextMark = nowhere;
    uint64_t m_level = 0;  // 0 between streams
    uint32_t m_streamCrc = 0;
    bool m_isAllRead = false, m_ended = false;
    Decoded m_current;
    size_t m_given = 0;
    std::deque<Job> m_jobs;
    std::mutex m_lock;  // for the next one alone
    std::vector<std::unique_ptr<Bzip2BlockDecoder>> m_idle;
    std::optional<TaskQueue> m_tasks;  // last: they use all of the above
};

}  // namespace

std::unique_ptr<ByteSource> MakeBzip2Decoder(ByteSource& packed, unsigned threads) {
    return std::make_unique<Bzip2Decoder>(packed, threads);
}
