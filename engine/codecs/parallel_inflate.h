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
    bool endsEarly() const { return rest ? rest->endsEarly() : packedEnded && stretches.empty(); }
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

    ByteSource& packed;
    const unsigned threads;
    const size_t stretchSize, overlap;  // a block that begins in one stretch ends in the next
    std::deque<Stretch> stretches;
    std::string carried;  // read already: the beginning of the next stretch
    uint64_t nextBegin = 0;
    bool packedEnded = false, ended = false, failed = false;
    double growth = 8;    // of the last pieces: unpacked bytes for each packed one
    unsigned misses = 0;  // stretches in a row whose thread has found nothing to use

    uint64_t position = 0;  // in bits: how far the stream has been inflated
    std::string window;     // the last bytes before that
    std::unique_ptr<Piece> current;
    std::vector<std::unique_ptr<Piece>> spare;  // done with, like the packed bytes: new memory costs more than the work
    std::vector<std::string> sparePacked;
    std::span<const uint16_t> early;  // what read() gives next: the piece's beginning,
    std::string_view ready;           // and what follows it
    std::string meaning;              // the byte for each symbol of `early`

    std::unique_ptr<PrefixedSource> input;  // once it goes on with one thread
    std::unique_ptr<InflateSource> rest;
};
