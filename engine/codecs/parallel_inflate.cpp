#include "engine/codecs/parallel_inflate.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>
#include <system_error>

#include "common/process/parallel.h"
#include "engine/codecs/block_inflater.h"
#include "engine/codecs/inflate.h"

namespace {

constexpr size_t windowSize = 32 * 1024;
// Unpacked bytes. Both rooms of a piece keep their memory, and there are three pieces more than threads.
constexpr size_t longestPiece = 15 << 18, usualPiece = 2 << 20, longestBlock = 9 << 20;
constexpr unsigned mostThreads = 8;  // more would hold memory and wait for the one that reads
// Data can be made to look like the beginning of a block everywhere, and each look costs.
constexpr unsigned mostFalseStarts = 8, mostMisses = 8;
constexpr double mostGrowth = 24;     // shorter stretches would cost more than they save
constexpr uint16_t unknown = 0x8000;  // and the place in the window that the byte stands at

// Data that does not pack stands in long stored blocks, one behind the other and so at whole bytes: a zero, the length,
// and its complement. Without them the search would go through all of it, bit by bit.
bool beginsStored(uint64_t word) {
    constexpr uint64_t leastLength = 1024;
    const uint64_t length = word >> 8 & 0xFFFF;
    return (word & 0xFF) == 0 && length >= leastLength && (length ^ (word >> 24 & 0xFFFF)) == 0xFFFF;
}

// The code that packs a block's other codes has up to 19 lengths of 3 bits. A code of n bits takes 128 >> n of 128
// places, and together they take all. Adding four lengths at a time refuses nearly every wrong place at once.
constexpr size_t lengthBits = 3, lengthsBegin = 17, addedLengths = 4, wholeCode = 128;
constexpr auto takenPlaces = [] {
    std::array<uint16_t, 1 << (addedLengths * lengthBits)> taken{};
    for (size_t lengths = 0; lengths < taken.size(); ++lengths) {
        for (size_t rest = lengths; rest; rest >>= lengthBits)
            if (rest & 7) taken[lengths] += static_cast<uint16_t>(wholeCode >> (rest & 7));
    }
    return taken;
}();

bool hasWholeCode(const char* bytes, size_t bit, size_t number) {
    uint64_t lengths = 0;
    memcpy(&lengths, bytes + (bit + lengthsBegin) / 8, sizeof lengths);
    lengths = lengths >> (bit + lengthsBegin) % 8 & ((uint64_t{1} << number * lengthBits) - 1);
    size_t taken = 0;
    for (; lengths; lengths >>= addedLengths * lengthBits) taken += takenPlaces[lengths % takenPlaces.size()];
    return taken == wholeCode;
}

// The first place from `bit` on where a block seems to begin; `end` when there is none.
size_t findBlock(BlockInflater& inflater, std::string_view bytes, size_t bit, size_t end) {
    for (; bit < end; ++bit) {
        uint64_t word = 0;
        memcpy(&word, bytes.data() + bit / 8, sizeof word);
        if (bit % 8 == 0 && beginsStored(word)) return bit;
        word >>= bit % 8;
        // Not the last block, codes of its own, and no more of them than there can be.
        if ((word & 7) != 4 || (word >> 3 & 31) > 29 || (word >> 8 & 31) > 29) continue;
        if (!hasWholeCode(bytes.data(), bit, (word >> 13 & 15) + 4)) continue;
        if (inflater.canBegin(InflateBits(bytes, bit))) return bit;
    }
    return end;
}

}  // namespace

// What one thread makes of a stretch. Bits count from the stretch's beginning.
struct ParallelInflateSource::Piece {
    uint64_t start = 0, end = 0;
    bool last = false;
    InflateRoom<uint16_t> wide;  // behind a window of unknown bytes; empty when the window was known
    InflateRoom<char> bytes;     // behind a window

    // Keeps the memory: taking it anew for each stretch costs as much as a fifth of the work.
    void clear() {
        start = end = 0;
        last = false;
        wide.size = bytes.size = 0;
        m_nextLook = 2 * windowSize;
    }

    size_t length() const { return wide.size + bytes.size; }

    // Whole blocks until one begins at or behind `limit`, or the piece is full. Only a first block of bytes may be
    // longer than a piece.
    void inflate(BlockInflater& inflater, std::string_view packed, uint64_t limit) {
        InflateBits bits(packed, end);
        for (bool works = true; works && end < limit && !last && length() < longestPiece;) {
            const size_t left = longestPiece - length();
            if (wide.size && bytes.size == 0 && !settle())
                works = take(inflater.block(bits, wide, left), bits);
            else
                works = take(inflater.block(bits, bytes, end == start ? longestBlock : left), bits);
        }
    }

    // Begins at the first block that is found before `searchEnd`. Without one the piece is empty and stands at `limit`.
    void search(BlockInflater& inflater, std::string_view packed, uint64_t searchEnd, uint64_t limit) {
        for (unsigned tries = 0; tries < mostFalseStarts; ++tries) {
            start = end = findBlock(inflater, packed, start + (tries != 0), searchEnd);
            if (start == searchEnd) break;
            uint16_t* const places = wide.reserve(windowSize);
            std::iota(places, places + windowSize, unknown);
            wide.size = windowSize;
            inflate(inflater, packed, limit);
            if (end > start) return;
            wide.size = 0;
            if (m_isFull) break;  // a real block, but a long one
        }
        start = end = limit;
    }

private:
    bool take(BlockInflater::End answer, const InflateBits& bits) {
        m_isFull = answer == BlockInflater::TooLong;
        if (answer != BlockInflater::Next && answer != BlockInflater::Last) return false;
        end = bits.position();
        last = answer == BlockInflater::Last;
        return true;
    }

    // As soon as nothing unknown is within reach, bytes are enough.
    bool settle() {
        if (wide.size < m_nextLook) return false;
        m_nextLook = wide.size + windowSize;
        const uint16_t* const from = wide.symbols.get() + wide.size - windowSize;
        uint16_t all = 0;
        for (size_t i = 0; i < windowSize; ++i) all |= from[i];
        if (all & unknown) return false;
        std::transform(from, from + windowSize, bytes.reserve(windowSize),
                       [](uint16_t symbol) { return static_cast<char>(symbol); });
        bytes.size = windowSize;
        return true;
    }

    bool m_isFull = false;
    size_t m_nextLook = 2 * windowSize;  // blocks may be far shorter than what settle() looks at
};

// Together they do three times the work of one: good only while nobody else wants the processors.
bool ParallelInflateSource::pays(unsigned threads) {
    constexpr unsigned fewest = 4;
    return threads >= fewest && IdleProcessors() >= fewest;
}

ParallelInflateSource::ParallelInflateSource(ByteSource& packed, unsigned threads, size_t stretchSize)
    : m_packed(packed),
      m_threads(std::clamp(threads, 1u, mostThreads)),
      m_stretchSize(stretchSize),
      m_overlap(stretchSize / 2) {}

ParallelInflateSource::~ParallelInflateSource() = default;

size_t ParallelInflateSource::nextStretchSize() const {
    return std::clamp(static_cast<size_t>(usualPiece / std::max(m_growth, 1.0)), m_stretchSize / 16, m_stretchSize);
}

// Keeps every thread busy with a stretch. Where the source cannot be read the data end.
void ParallelInflateSource::fill() {
    while (m_stretches.size() <= m_threads && !(m_packedEnded && m_carried.empty())) {
        const size_t own = nextStretchSize(), wanted = own + m_overlap;
        Stretch stretch;
        stretch.begin = m_nextBegin;
        stretch.bytes.swap(m_carried);
        size_t size = stretch.bytes.size();
        stretch.bytes.resize(wanted + InflatePadding);
        while (!m_packedEnded && size < wanted) {
            const ptrdiff_t got = m_packed.read(stretch.bytes.data() + size, wanted - size);
            m_packedEnded = got <= 0;
            if (!m_packedEnded) size += static_cast<size_t>(got);
        }
        stretch.size = size;
        stretch.own = std::min(size, own);
        stretch.bytes.resize(size + InflatePadding);
        std::fill(stretch.bytes.end() - InflatePadding, stretch.bytes.end(), '\0');
        if (!m_sparePacked.empty()) {
            m_carried.swap(m_sparePacked.back());
            m_sparePacked.pop_back();
        }
        m_carried.reserve(m_stretchSize + m_overlap +
                          InflatePadding);  // it becomes the next stretch without another copy
        m_carried.assign(stretch.bytes, stretch.own, size - stretch.own);
        m_nextBegin += stretch.own;
        if (stretch.own == 0) break;

        const std::string_view bytes(stretch.bytes.data(), stretch.size);
        const uint64_t limit = stretch.own * 8;
        const bool isFirst = stretch.begin == 0;
        const uint64_t searchEnd = std::min(stretch.own, m_overlap) * 8;
        const auto begin = [&](std::launch when) {
            return std::async(when, [=, piece = emptyPiece()]() mutable {
                const auto inflater = std::make_unique<BlockInflater>();
                if (isFirst)
                    piece->inflate(*inflater, bytes, limit);
                else
                    piece->search(*inflater, bytes, searchEnd, limit);
                return std::move(piece);
            });
        };
        try {
            stretch.work = begin(std::launch::async);
        } catch (const std::system_error&) {
            stretch.work = begin(std::launch::deferred);  // no more threads can be made
        }
        m_stretches.push_back(std::move(stretch));
    }
}

std::unique_ptr<ParallelInflateSource::Piece> ParallelInflateSource::emptyPiece() {
    if (m_spare.empty()) return std::make_unique<Piece>();
    std::unique_ptr<Piece> piece = std::move(m_spare.back());
    m_spare.pop_back();
    piece->clear();
    return piece;
}

void ParallelInflateSource::remember(std::string_view bytes) {
    if (bytes.size() >= windowSize) {
        m_window = bytes.substr(bytes.size() - windowSize);
    } else {
        m_window.append(bytes);
        if (m_window.size() > windowSize) m_window.erase(0, m_window.size() - windowSize);
    }
}

// One look-up for each symbol, whether it is a byte or a place.
void ParallelInflateSource::resolve(std::span<const uint16_t> symbols, char* bytes) const {
    const char* const table = m_meaning.data();
    for (const uint16_t symbol : symbols) *bytes++ = table[symbol];
}

// Makes a piece's bytes ready. `origin` is where its stretch begins, in bits.
void ParallelInflateSource::take(std::unique_ptr<Piece> piece, uint64_t origin) {
    if (m_current) m_spare.push_back(std::move(m_current));
    m_current = std::move(piece);
    Piece& own = *m_current;
    m_early = {};
    size_t known = m_window.size();  // of `bytes`, what was there before
    if (own.wide.size) {
        if (m_meaning.empty()) {
            m_meaning.resize(1 << 16);
            std::iota(m_meaning.begin(), m_meaning.begin() + 256, 0);
        }
        m_window.copy(m_meaning.data() + unknown, windowSize);
        m_early = std::span(own.wide.symbols.get(), own.wide.size).subspan(windowSize);
        known = windowSize;
        std::string last(std::min(m_early.size(), windowSize), 0);
        resolve(m_early.last(last.size()), last.data());
        remember(last);
    }
    m_ready =
        own.bytes.size ? std::string_view(own.bytes.symbols.get(), own.bytes.size).substr(known) : std::string_view();
    remember(m_ready);
    // Stretches become shorter at once and longer slowly: what does not fit into a piece is left to one thread.
    const double seen = 8.0 * static_cast<double>(own.length()) / static_cast<double>(own.end - own.start);
    if (own.length() > usualPiece / 8) m_growth = std::min(std::max(seen, (3 * m_growth + seen) / 4), mostGrowth);
    m_position = origin + own.end;
    m_ended = own.last;
}

// Goes on from the present position, where no thread could begin, to where one did.
bool ParallelInflateSource::inflateInOrder(Stretch& stretch) {
    std::unique_ptr<Piece> piece = emptyPiece();
    const auto inflater = std::make_unique<BlockInflater>();
    const uint64_t origin = stretch.begin * 8;
    piece->start = piece->end = m_position - origin;
    m_window.copy(piece->bytes.reserve(m_window.size()), m_window.size());
    piece->bytes.size = m_window.size();
    const uint64_t limit = stretch.piece ? stretch.piece->start : stretch.own * 8;
    piece->inflate(*inflater, {stretch.bytes.data(), stretch.size}, limit);
    if (piece->end == piece->start) return false;
    take(std::move(piece), origin);
    return true;
}

// What was read already, from a place behind the first stretch's beginning on.
std::string ParallelInflateSource::packedFrom(size_t begin) const {
    std::string bytes;
    for (const Stretch& stretch : m_stretches) bytes.append(stretch.bytes, 0, stretch.own);
    return bytes.append(m_carried).erase(0, begin);
}

std::string ParallelInflateSource::unused() const {
    if (m_rest) return m_rest->unused().append(m_input->unread());
    return packedFrom((m_position + 7) / 8 - m_stretches.front().begin);
}

// A block is too long, the threads find nothing, or the data is damaged: from here on there is one thread.
void ParallelInflateSource::goOnAlone() {
    const Stretch& stretch = m_stretches.front();
    const uint64_t from = m_position / 8 - stretch.begin;
    const unsigned used = m_position % 8;
    const size_t next = from + (used != 0);
    m_input = std::make_unique<PrefixedSource>(packedFrom(next), m_packed);
    m_rest = std::make_unique<InflateSource>(*m_input);
    m_rest->beginAt(m_window, static_cast<uint8_t>(stretch.bytes[from]), used);
    m_stretches.clear();
}

bool ParallelInflateSource::advance() {
    while (true) {
        fill();
        if (m_stretches.empty()) return false;
        Stretch& stretch = m_stretches.front();
        const uint64_t origin = stretch.begin * 8;
        if (m_position >= origin + stretch.own * 8) {
            if (stretch.work.valid()) stretch.piece = stretch.work.get();
            if (stretch.piece) m_spare.push_back(std::move(stretch.piece));
            m_sparePacked.push_back(std::move(stretch.bytes));
            m_stretches.pop_front();
            continue;
        }
        if (stretch.work.valid()) {
            stretch.piece = stretch.work.get();
            ++m_misses;
        }
        if (stretch.piece && origin + stretch.piece->start < m_position) stretch.piece.reset();
        if (stretch.piece && origin + stretch.piece->start == m_position) {
            std::unique_ptr<Piece> piece = std::move(stretch.piece);
            // At the stream's beginning a place in the window may be none.
            const bool isKnown = piece->wide.size == 0 || m_window.size() == windowSize;
            if (isKnown && piece->end > piece->start) {
                take(std::move(piece), origin);
                m_misses = 0;
                return true;
            }
        }
        if (m_misses > mostMisses * m_stretchSize / nextStretchSize() || !inflateInOrder(stretch)) goOnAlone();
        return true;
    }
}

// What is sound before damage is given first.
ptrdiff_t ParallelInflateSource::read(char* buffer, size_t room) {
    size_t done = 0;
    while (done < room && !m_failed) {
        if (m_rest) {
            const ptrdiff_t got = m_rest->read(buffer + done, room - done);
            m_failed = got < 0;
            if (m_failed) break;
            return got + static_cast<ptrdiff_t>(done);
        }
        if (!m_early.empty()) {
            const size_t part = std::min(m_early.size(), room - done);
            resolve(m_early.first(part), buffer + done);
            m_early = m_early.subspan(part);
            done += part;
        } else if (!m_ready.empty()) {
            const size_t part = m_ready.copy(buffer + done, room - done);
            m_ready.remove_prefix(part);
            done += part;
        } else if (m_ended) {
            break;
        } else {
            m_failed = !advance();
        }
    }
    return m_failed && done == 0 ? -1 : static_cast<ptrdiff_t>(done);
}
