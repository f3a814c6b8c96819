#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <future>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/codecs/inflate.h"
#include "engine/codecs/stream.h"

// One long stream of raw Deflate data, inflated on several threads. Each takes a stretch, looks for a place where a
// block begins, and inflates from there. What refers to the stretch before is put in when that is done. Streams that
// don't allow it are inflated in order. It needs about 200 MB at most, whatever the data.
class ParallelInflateSource : public ByteSource {
public:
    static constexpr size_t StretchSize = 1 << 20;  // the most packed bytes for each thread at a time
    static bool pays(unsigned threads);             // now, instead of one thread

    ParallelInflateSource(ByteSource& packed, unsigned threads, size_t stretchSize = StretchSize);
    ~ParallelInflateSource() override;
    ptrdiff_t read(char* buffer, size_t room) override;
    bool endsEarly() const { return m_rest ? m_rest->endsEarly() : m_packedEnded && m_stretches.empty(); }
    std::string unused() const;  // at the end: what was read already of the bytes behind the stream

private:
    struct Piece;
    struct Stretch {
        uint64_t begin = 0;  // in the packed data
        std::string bytes;   // its own, the beginning of what follows, and padding
        size_t own = 0, size = 0;
        std::future<std::unique_ptr<Piece>> work;
        std::unique_ptr<Piece> piece;
    };

    std::unique_ptr<Piece> emptyPiece();
    size_t nextStretchSize() const;
    void fill();
    bool advance();
    bool inflateInOrder(Stretch& stretch);
    void take(std::unique_ptr<Piece> piece, uint64_t origin);
    void resolve(std::span<const uint16_t> symbols, char* bytes) const;
    void remember(std::string_view bytes);
    std::string packedFrom(size_t begin) const;
    void goOnAlone();

    ByteSource& m_packed;
    const unsigned m_threads;
    const size_t m_stretchSize, m_overlap;  // a block that begins in one stretch ends in the next
    std::deque<Stretch> m_stretches;
    std::string m_carried;  // read already: the beginning of the next stretch
    uint64_t m_nextBegin = 0;
    bool m_packedEnded = false, m_ended = false, m_failed = false;
    double m_growth = 8;    // of the last pieces: unpacked bytes for each packed one
    unsigned m_misses = 0;  // stretches in a row whose thread has found nothing to use

    uint64_t m_position = 0;  // in bits: how far the stream has been inflated
    std::string m_window;     // the last bytes before that
    std::unique_ptr<Piece> m_current;
    std::vector<std::unique_ptr<Piece>>
        m_spare;  // done with, like the packed bytes: new memory costs more than the work
    std::vector<std::string> m_sparePacked;
    std::span<const uint16_t> m_early;  // what read() gives next: the piece's beginning,
    std::string_view m_ready;           // and what follows it
    std::string m_meaning;              // the byte for each symbol of `early`

    std::unique_ptr<PrefixedSource> m_input;  // once it goes on with one thread
    std::unique_ptr<InflateSource> m_rest;
};
