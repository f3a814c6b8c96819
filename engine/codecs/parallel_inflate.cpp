#include "engine/codecs/parallel_inflate.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "engine/codecs/block_inflater.h"
#include "engine/codecs/inflate.h"

namespace {

constexpr size_t windowSize = 32 * 1024;
constexpr size_t longestPiece = 32 << 20;  // unpacked
constexpr unsigned mostThreads = 12;       // more would hold memory and wait for the one that reads
constexpr uint16_t unknown = 0x8000;       // and the place in the window that the byte stands at

// Data that does not pack stands in long stored blocks, one behind the other and so at whole bytes: a zero, the length,
// and its complement. Without them the search would go through all of it, bit by bit.
bool beginsStored(uint64_t word) {
    constexpr uint64_t leastLength = 1024;
    const uint64_t length = word >> 8 & 0xFFFF;
    return (word & 0xFF) == 0 && length >= leastLength && (length ^ (word >> 24 & 0xFFFF)) == 0xFFFF;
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
    }

    // Whole blocks until one begins at or behind `limit`.
    void inflate(BlockInflater& inflater, std::string_view packed, uint64_t limit) {
        InflateBits bits(packed, end);
        while (end < limit && !last) {
            if (wide.size && bytes.size == 0 && !settle()) {
                if (wide.size > longestPiece || !take(inflater.block(bits, wide, longestPiece), bits)) return;
            } else if (bytes.size > longestPiece || !take(inflater.block(bits, bytes, longestPiece), bits)) {
                return;
            }
        }
    }

private:
    bool take(BlockInflater::End answer, const InflateBits& bits) {
        if (answer != BlockInflater::Next && answer != BlockInflater::Last) return false;
        end = bits.position();
        last = answer == BlockInflater::Last;
        return true;
    }

    // As soon as nothing unknown is within reach, bytes are enough.
    bool settle() {
        if (wide.size < 2 * windowSize) return false;
        const uint16_t* const from = wide.symbols.get() + wide.size - windowSize;
        uint16_t all = 0;
        for (size_t i = 0; i < windowSize; ++i) all |= from[i];
        if (all & unknown) return false;
        std::transform(from, from + windowSize, bytes.reserve(windowSize),
                       [](uint16_t symbol) { return static_cast<char>(symbol); });
        bytes.size = windowSize;
        return true;
    }
};

ParallelInflateSource::ParallelInflateSource(ByteSource& packed, unsigned threads, size_t stretchSize)
    : packed(packed),
      threads(std::clamp(threads, 1u, mostThreads)),
      stretchSize(stretchSize),
      overlap(stretchSize / 4) {}

ParallelInflateSource::~ParallelInflateSource() = default;

// Keeps every thread busy with a stretch.
bool ParallelInflateSource::fill() {
    while (stretches.size() <= threads && !(packedEnded && carried.empty())) {
        Stretch stretch;
        stretch.begin = nextBegin;
        stretch.bytes.swap(carried);
        size_t size = stretch.bytes.size();
        stretch.bytes.resize(stretchSize + overlap + InflatePadding);
        while (!packedEnded && size < stretchSize + overlap) {
            const ptrdiff_t got = packed.read(stretch.bytes.data() + size, stretchSize + overlap - size);
            if (got < 0) return false;
            packedEnded = got == 0;
            size += static_cast<size_t>(got);
        }
        stretch.size = size;
        stretch.own = std::min(size, stretchSize);
        stretch.bytes.resize(size + InflatePadding);
        std::fill(stretch.bytes.end() - InflatePadding, stretch.bytes.end(), '\0');
        carried.assign(stretch.bytes, stretch.own, size - stretch.own);
        nextBegin += stretch.own;
        if (stretch.own == 0) break;

        const std::string_view bytes(stretch.bytes.data(), stretch.size);
        const uint64_t limit = stretch.own * 8;
        const bool isFirst = stretch.begin == 0;
        stretch.work = std::async(std::launch::async, [bytes, limit, isFirst, piece = emptyPiece()]() mutable {
            const auto inflater = std::make_unique<BlockInflater>();
            if (isFirst) {
                piece->inflate(*inflater, bytes, limit);
                return std::move(piece);
            }
            while (piece->end == piece->start) {  // a place that only looked like a beginning leads nowhere
                piece->start = piece->end = findBlock(*inflater, bytes, piece->start + (piece->wide.size != 0), limit);
                if (piece->start == limit) break;
                piece->wide.reserve(windowSize);
                for (size_t i = 0; i < windowSize; ++i) piece->wide.symbols[i] = static_cast<uint16_t>(unknown | i);
                piece->wide.size = windowSize;
                piece->inflate(*inflater, bytes, limit);
            }
            return std::move(piece);
        });
        stretches.push_back(std::move(stretch));
    }
    return true;
}

std::unique_ptr<ParallelInflateSource::Piece> ParallelInflateSource::emptyPiece() {
    if (spare.empty()) return std::make_unique<Piece>();
    std::unique_ptr<Piece> piece = std::move(spare.back());
    spare.pop_back();
    piece->clear();
    return piece;
}

void ParallelInflateSource::remember(std::string_view bytes) {
    if (bytes.size() >= windowSize) {
        window = bytes.substr(bytes.size() - windowSize);
    } else {
        window.append(bytes);
        if (window.size() > windowSize) window.erase(0, window.size() - windowSize);
    }
}

// One look-up for each symbol, whether it is a byte or a place.
void ParallelInflateSource::resolve(std::span<const uint16_t> symbols, char* bytes) const {
    const char* const table = meaning.data();
    for (const uint16_t symbol : symbols) *bytes++ = table[symbol];
}

// Makes a piece's bytes ready. `origin` is where its stretch begins, in bits.
void ParallelInflateSource::take(std::unique_ptr<Piece> piece, uint64_t origin) {
    if (current) spare.push_back(std::move(current));
    current = std::move(piece);
    Piece& own = *current;
    early = {};
    size_t known = window.size();  // of `bytes`, what was there before
    if (own.wide.size) {
        if (meaning.empty()) {
            meaning.resize(1 << 16);
            std::iota(meaning.begin(), meaning.begin() + 256, 0);
        }
        window.copy(meaning.data() + unknown, windowSize);
        early = std::span(own.wide.symbols.get(), own.wide.size).subspan(windowSize);
        known = windowSize;
        std::string last(std::min(early.size(), windowSize), 0);
        resolve(early.last(last.size()), last.data());
        remember(last);
    }
    ready =
        own.bytes.size ? std::string_view(own.bytes.symbols.get(), own.bytes.size).substr(known) : std::string_view();
    remember(ready);
    position = origin + own.end;
    ended = own.last;
}

// Goes on from the present position, where no thread could begin, to where one did.
bool ParallelInflateSource::inflateInOrder(Stretch& stretch) {
    std::unique_ptr<Piece> piece = emptyPiece();
    const auto inflater = std::make_unique<BlockInflater>();
    const uint64_t origin = stretch.begin * 8;
    piece->start = piece->end = position - origin;
    window.copy(piece->bytes.reserve(window.size()), window.size());
    piece->bytes.size = window.size();
    const uint64_t limit = stretch.piece ? stretch.piece->start : stretch.own * 8;
    piece->inflate(*inflater, {stretch.bytes.data(), stretch.size}, limit);
    if (piece->end == piece->start) return false;
    take(std::move(piece), origin);
    return true;
}

// A block is too long, or the data is damaged: from here on there is one thread.
void ParallelInflateSource::goOnAlone() {
    const Stretch& stretch = stretches.front();
    const uint64_t from = position / 8 - stretch.begin;
    const unsigned used = position % 8;
    const size_t next = from + (used != 0);
    std::string taken(stretch.bytes, next, stretch.own - next);
    for (size_t i = 1; i < stretches.size(); ++i) taken.append(stretches[i].bytes, 0, stretches[i].own);
    taken += carried;
    input = std::make_unique<PrefixedSource>(std::move(taken), packed);
    auto source = std::make_unique<InflateSource>(*input);
    source->beginAt(window, static_cast<uint8_t>(stretch.bytes[from]), used);
    rest = std::move(source);
    stretches.clear();
}

bool ParallelInflateSource::advance() {
    while (true) {
        if (!fill() || stretches.empty()) return false;
        Stretch& stretch = stretches.front();
        const uint64_t origin = stretch.begin * 8;
        if (position >= origin + stretch.own * 8) {
            stretches.pop_front();
            continue;
        }
        if (stretch.work.valid()) stretch.piece = stretch.work.get();
        if (stretch.piece && origin + stretch.piece->start < position) stretch.piece.reset();
        if (stretch.piece && origin + stretch.piece->start == position) {
            std::unique_ptr<Piece> piece = std::move(stretch.piece);
            // At the stream's beginning a place in the window may be none.
            const bool isKnown = piece->wide.size == 0 || window.size() == windowSize;
            if (isKnown && piece->end > piece->start) {
                take(std::move(piece), origin);
                return true;
            }
        }
        if (!inflateInOrder(stretch)) goOnAlone();
        return true;
    }
}

ptrdiff_t ParallelInflateSource::read(char* buffer, size_t room) {
    size_t done = 0;
    while (done < room) {
        if (rest) {
            const ptrdiff_t got = rest->read(buffer + done, room - done);
            return got < 0 ? -1 : got + static_cast<ptrdiff_t>(done);
        }
        if (!early.empty()) {
            const size_t part = std::min(early.size(), room - done);
            resolve(early.first(part), buffer + done);
            early = early.subspan(part);
            done += part;
        } else if (!ready.empty()) {
            const size_t part = ready.copy(buffer + done, room - done);
            ready.remove_prefix(part);
            done += part;
        } else if (ended) {
            break;
        } else if (!advance()) {
            return -1;
        }
    }
    return static_cast<ptrdiff_t>(done);
}
